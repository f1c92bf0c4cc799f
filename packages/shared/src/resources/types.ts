import type { BundleFile } from '../sessions/bundles/bundle-types.ts';

export interface SourceBundleEntry {
  slug: string;
  /** The source's `config.json` without its secrets. */
  config: Record<string, unknown>;
  files: BundleFile[];
}

export interface SkillBundleEntry {
  slug: string;
  files: BundleFile[];
}

export interface AutomationBundleEntry {
  id: string;
  name?: string;
  /** The event name under which the matcher stands in `automations.json`. */
  event: string;
  matcher: Record<string, unknown>;
}

/** Chosen sources, skills and automations of a workspace as one value. */
export interface ResourceBundle {
  version: 1;
  exportedAt: number;
  sourceWorkspace?: string;
  /** A section that nobody asked for is absent. */
  resources: {
    sources?: SourceBundleEntry[];
    skills?: SkillBundleEntry[];
    automations?: AutomationBundleEntry[];
  };
}

export interface ExportResourcesOptions {
  sources?: 'all' | string[];
  skills?: 'all' | string[];
  /** Ids or names of automations; true means all. */
  automations?: 'all' | true | string[];
}

export interface ExportResult {
  bundle: ResourceBundle;
  warnings: string[];
}

/** What happens to a resource that the workspace has already. */
export type ResourceImportMode = 'skip' | 'overwrite';

export interface ResourceImportBucket {
  imported: string[];
  skipped: string[];
  failed: { id: string; error: string }[];
  warnings: string[];
}

export interface ResourceImportResult {
  sources: ResourceImportBucket;
  skills: ResourceImportBucket;
  automations: ResourceImportBucket;
}
