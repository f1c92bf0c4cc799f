/** As prompts name the folder to an agent, whatever the configuration directory is. */
export const APP_ROOT = '~/.velto';

const doc = (name: string) => `${APP_ROOT}/docs/${name}.md`;

/** Where prompts and tool descriptions send an agent for the full reference of a feature. */
export const DOC_REFS = {
  appRoot: APP_ROOT,
  sources: doc('sources'),
  permissions: doc('permissions'),
  skills: doc('skills'),
  themes: doc('themes'),
  statuses: doc('statuses'),
  labels: doc('labels'),
  toolIcons: doc('tool-icons'),
  automations: doc('automations'),
  hooks: doc('automations'),
  tasks: doc('automations'),
  mermaid: doc('mermaid'),
  dataTables: doc('data-tables'),
  htmlPreview: doc('html-preview'),
  pdfPreview: doc('pdf-preview'),
  imagePreview: doc('image-preview'),
  markdownPreview: doc('markdown-preview'),
  llmTool: doc('llm-tool'),
  browserTools: doc('browser-tools'),
  veltoCli: doc('velto-cli'),
  docsDir: `${APP_ROOT}/docs/`,
} as const;
