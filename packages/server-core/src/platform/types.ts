/** Each line takes any values, like the console. */
export interface Logger {
  info(...values: unknown[]): void;
  warn(...values: unknown[]): void;
  error(...values: unknown[]): void;
  debug(...values: unknown[]): void;
}

export type LogScope = 'session' | 'agent' | 'search';

export interface ImageSize {
  width: number;
  height: number;
}

export interface ImageProcessOptions {
  /** The box to fit into; pictures never grow. */
  resize?: ImageSize;
  /** "inside" keeps the proportions; any other value fills the box. */
  fit?: 'inside' | 'cover' | 'contain' | 'fill';
  /** PNG unless "jpeg". */
  format?: 'jpeg' | 'png';
  /** Of JPEG; 90 when absent. */
  quality?: number;
  /** A picture with more is refused before it is unpacked. */
  maxPixels?: number;
}

export interface ImageMetadata extends ImageSize {
  /** Only a note says how it is turned, or its colours are those of a printer: models would see another picture. */
  isOtherwise?: boolean;
}

export interface ImageProcessor {
  /** Null when the bytes are no picture. */
  getMetadata(bytes: Uint8Array): Promise<ImageMetadata | null>;
  process(input: string | Uint8Array, options?: ImageProcessOptions): Promise<Buffer>;
}

/**
 * What the hosting process offers the engines. The optional members exist only with a desktop;
 * code tests for the member, never for the host.
 */
export interface PlatformServices {
  appRootPath: string;
  resourcesPath: string;
  isPackaged: boolean;
  appVersion: string;
  imageProcessor: ImageProcessor;
  logger: Logger;
  /** For a host whose log tells the engines apart; without them all write to `logger`. */
  scopedLoggers?: Record<LogScope, Logger>;
  isDebugMode: boolean;
  openExternal?(url: string): Promise<void>;
  openPath?(path: string): Promise<void>;
  showItemInFolder?(path: string): void;
  quit?(): void;
  systemDarkMode?(): boolean;
  getLogFilePath?(): string | undefined;
  captureError?(error: Error): void;
}
