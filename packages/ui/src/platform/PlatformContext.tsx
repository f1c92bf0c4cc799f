import { createContext, useContext, type ReactNode } from 'react';

/** What the surface around the kit can do with files and links. Absent actions are not offered. */
export interface PlatformActions {
  onOpenFile?: (path: string, line?: number) => void;
  onOpenUrl?: (url: string) => void;
  onOpenFileExternal?: (path: string) => void;
  onReadFile?: (path: string) => Promise<string>;
  onReadFileDataUrl?: (path: string) => Promise<string>;
  onReadFileBinary?: (path: string) => Promise<Uint8Array>;
  onRevealInFinder?: (path: string) => void;
  fileManagerName?: string;
  onSetTrafficLightsVisible?: (visible: boolean) => void;
  /** The process that draws all windows. */
  drawing?: {
    isBusy(): Promise<boolean>;
    /** Frees it of whatever it is busy with. Answers whether that can be done once more. */
    beginAnew(): Promise<boolean>;
  };
}

const PlatformContext = createContext<PlatformActions>({});

export function PlatformProvider({ actions, children }: { actions: PlatformActions; children: ReactNode }) {
  return <PlatformContext value={actions}>{children}</PlatformContext>;
}

export const usePlatform = (): PlatformActions => useContext(PlatformContext);
