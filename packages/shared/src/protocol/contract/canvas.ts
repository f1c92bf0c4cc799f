import type {
  ActiveAirNode,
  AirAnswerParts,
  AirAssistantConversation,
  AirBlock,
  AirBlockOutput,
  AirBlockVersion,
  AirCanvas,
  AirCanvasSummary,
  AirCodeResult,
  AirGroupRunResult,
  AirMade,
  AirRunRecord,
  CanvasAssetInfo,
  CanvasAssetUpload,
  CanvasChanges,
} from '../../air/spec.ts';
import type { Colleague, ColleaguePatch, CreateColleagueRequest, CrystalliseRequest } from '../../colleagues/types.ts';

type OfWorkspace<R> = (workspaceId: string) => R;
type OfCanvas<R> = (workspaceId: string, canvasId: string) => R;
type OfBlock<R> = (workspaceId: string, canvasId: string, blockId: string) => R;

/** An automation without what it does. */
export type FrameSchedule = Record<string, unknown>;

export interface CanvasContract {
  'air:listCanvases': OfWorkspace<AirCanvasSummary[]>;
  'air:listBinnedCanvases': OfWorkspace<AirCanvasSummary[]>;
  'air:getCanvas': OfCanvas<AirCanvas>;
  'air:createCanvas': (workspaceId: string, name: string) => AirCanvas;
  'air:saveCanvas': (workspaceId: string, canvasId: string, canvas: AirCanvas) => AirCanvas;
  /** Answers the stored canvas with the changes laid over it; the other windows get it as a push. */
  'air:changeCanvas': (workspaceId: string, canvasId: string, changes: CanvasChanges) => AirCanvas;
  'air:renameCanvas': (workspaceId: string, canvasId: string, name: string) => void;
  'air:setCanvasIcon': (workspaceId: string, canvasId: string, icon: string | null) => void;
  'air:setCanvasBinned': (workspaceId: string, canvasId: string, binned: boolean) => void;
  'air:destroyCanvas': OfCanvas<void>;
  /** Answers how many blocks moved. */
  'air:moveCanvasContents': (workspaceId: string, fromId: string, toId: string) => number;
  'air:moveBlocksToCanvas': (workspaceId: string, fromId: string, toId: string, blockIds: string[]) => number;

  /**
   * Leaves the frame with these schedules, which are automations without their actions, and answers those that it had.
   */
  'air:setFrameSchedules': (
    workspaceId: string,
    canvasId: string,
    frameId: string,
    schedules: FrameSchedule[],
  ) => FrameSchedule[];

  /**
   * Answers at once; the run goes on and is told by `onAirBlockUpdated`. With the message id of a plan, the run that
   * waits with it goes on, and nothing happens when no run does.
   */
  'air:runBlock': (workspaceId: string, canvasId: string, blockId: string, planId?: string) => AirBlock;
  'air:warmBlock': OfBlock<void>;
  'air:cancelBlock': OfBlock<AirBlock>;
  /** Answers after the whole run, however long it takes. */
  'air:runGroup': (workspaceId: string, canvasId: string, blockIds: string[]) => AirGroupRunResult;
  'air:fanOutBlock': OfBlock<{ ids: string[] }>;
  'air:critiqueBlock': OfBlock<{ id: string }>;
  'air:runCode': (
    workspaceId: string,
    canvasId: string,
    blockId: string,
    language: string,
    source: string,
  ) => AirCodeResult;
  'air:restoreBlockVersion': (
    workspaceId: string,
    canvasId: string,
    blockId: string,
    version: AirBlockVersion,
  ) => AirAnswerParts;
  'air:copyBlockOutput': (workspaceId: string, canvasId: string, fromBlockId: string, toBlockId: string) => boolean;
  'air:readBlockOutput': OfBlock<AirBlockOutput | null>;
  'air:readBlockOutputs': OfCanvas<AirBlockOutput[]>;
  'air:readBlockHistory': OfBlock<AirBlockVersion[]>;
  'air:readRunLog': OfCanvas<AirRunRecord[]>;
  'air:getLiveOutput': OfBlock<string | null | undefined>;
  'air:getActiveNodes': () => ActiveAirNode[];
  'air:crystallise': (workspaceId: string, canvasId: string, request: CrystalliseRequest) => Colleague;

  /** Answers the assistant's session id. */
  'air:askAssistant': (workspaceId: string, canvasId: string, prompt: string) => string;
  'air:readAssistant': (sessionId: string) => string;
  'air:readAssistantMade': (sessionId: string) => AirMade[];
  'air:readAssistantTurns': OfCanvas<AirAssistantConversation | null>;

  'air:listCanvasAssets': OfCanvas<CanvasAssetInfo[]>;
  /** This and the two below answer the list after the change. */
  'air:uploadCanvasAsset': (workspaceId: string, canvasId: string, asset: CanvasAssetUpload) => CanvasAssetInfo[];
  'air:deleteCanvasAsset': (workspaceId: string, canvasId: string, relativePath: string) => CanvasAssetInfo[];
  'air:deleteCanvasAssetFolder': (workspaceId: string, canvasId: string, topFolder: string) => CanvasAssetInfo[];

  'colleagues:list': OfWorkspace<Colleague[]>;
  'colleagues:get': (workspaceId: string, id: string) => Colleague | null;
  'colleagues:create': (workspaceId: string, request: CreateColleagueRequest) => Colleague;
  'colleagues:update': (workspaceId: string, id: string, patch: ColleaguePatch) => Colleague;
  'colleagues:delete': (workspaceId: string, id: string) => void;
  'colleagues:setAvatar': (workspaceId: string, id: string, path: string) => Colleague;
  'colleagues:startChat': (workspaceId: string, id: string) => { sessionId: string };
}
