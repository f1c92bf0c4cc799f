const typed = (type: string, description?: string) => ({ type, ...(description ? { description } : {}) });
const listOf = (type: string, description?: string) => ({ ...typed('array', description), items: { type } });
const shape = (properties: Record<string, unknown>, required = Object.keys(properties)) => ({
  type: 'object',
  properties,
  required,
});

/** The shapes of answers that an agent can ask for by name. */
export const OUTPUT_FORMATS = {
  summary: shape(
    {
      summary: typed('string', 'Concise summary'),
      key_points: listOf('string', 'Main points'),
      word_count: typed('number', 'Approximate word count of source'),
    },
    ['summary', 'key_points'],
  ),
  classification: shape({
    category: typed('string', 'Primary category'),
    confidence: typed('number', 'Confidence 0-1'),
    reasoning: typed('string', 'Why this classification'),
  }),
  extraction: shape({ items: listOf('object', 'Extracted items'), count: typed('number', 'Number of items found') }),
  analysis: shape(
    {
      findings: listOf('string', 'Key findings'),
      issues: listOf('string', 'Problems found'),
      recommendations: listOf('string', 'Suggested actions'),
    },
    ['findings'],
  ),
  comparison: shape({
    similarities: listOf('string'),
    differences: listOf('string'),
    verdict: typed('string', 'Overall comparison result'),
  }),
  validation: shape({
    valid: typed('boolean', 'Whether input is valid'),
    errors: listOf('string', 'Validation errors'),
    warnings: listOf('string', 'Warnings'),
  }),
};
