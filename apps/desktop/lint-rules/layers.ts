import { relative, resolve } from 'node:path';
import { judgeImport } from './judge-import.ts';
import type { Rule, SyntaxNode } from './rule.ts';

const root = resolve(import.meta.dirname, '../../..');

interface ImportNode extends SyntaxNode {
  source?: (SyntaxNode & { value?: unknown }) | null;
  importKind?: string;
  exportKind?: string;
}

export const layers: Rule = {
  meta: { type: 'problem', docs: { description: 'Imports go downwards only, as the table of layers says' } },
  create(context) {
    const file = relative(root, context.filename).replaceAll('\\', '/');
    const inspect = (node: ImportNode) => {
      if (typeof node.source?.value !== 'string') return;
      // `import { type A }` counts as a value: with types stripped, it still loads the module.
      const onlyTypes = node.type === 'TSImportType' || (node.importKind ?? node.exportKind) === 'type';
      const message = judgeImport(file, node.source.value, onlyTypes ? 'types' : 'values');
      if (message) context.report({ node: node.source, message });
    };
    return {
      ImportDeclaration: inspect,
      ImportExpression: inspect,
      ExportNamedDeclaration: inspect,
      ExportAllDeclaration: inspect,
      TSImportType: inspect,
    };
  },
};
