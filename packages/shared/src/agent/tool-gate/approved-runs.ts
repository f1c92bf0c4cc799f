import { findUnanswered, isTelling } from '../../permissions/changes/settings-change.ts';
import { listFollowedFiles, listSettingsFiles, type WorkPlace } from '../../permissions/changes/settings-files.ts';
import { FILE_WRITE_TOOLS } from '../../permissions/gate/tool-kinds.ts';
import { acceptFile, FileWatch, type ContentChange } from '../../utils/disk/watched-files.ts';
import { goesOnInShell } from '../backend/background-detection.ts';
import type { AgentEvent } from '../backend/events.ts';

interface Run {
  line: string;
  watch: FileWatch;
}

/** `line` is unknown for a change of an earlier day that nobody has answered for. */
type Report = (change: ContentChange, line?: string) => void;

/**
 * Lines that run by an approval, until they end. Nobody reads what an archive or a script does there, so what starts by
 * itself or says what agents may do is compared with what it was.
 */
export class ApprovedRuns {
  readonly #report: Report;
  readonly #runs = new Map<string, Run>();
  /** By the shell's id, the call whose line goes on in it. */
  readonly #shells = new Map<string, string>();
  /** Files that a tool writes. Its user was asked about each of these. */
  readonly #writes = new Map<string, string>();

  constructor(report: Report) {
    this.#report = report;
  }

  begin(callId: string, line: string, place: WorkPlace): void {
    const look = () => this.#look(callId);
    const followed = listFollowedFiles(place);
    for (const change of findUnanswered(followed)) this.#report(change);
    const watch = new FileWatch({
      list: () => listSettingsFiles(place),
      followed,
      onNeeded: () => void setImmediate(look),
    });
    this.#runs.set(callId, { line, watch });
  }

  /** To be told of all that the agent reports. */
  follow(event: AgentEvent): void {
    if (event.type === 'tool_start' && FILE_WRITE_TOOLS.has(event.toolName)) {
      this.#writes.set(event.toolUseId, String(event.input.file_path ?? event.input.path));
    }
    if (event.type === 'tool_result') {
      acceptFile(this.#writes.get(event.toolUseId) ?? '');
      this.#writes.delete(event.toolUseId);
      if (!goesOnInShell(event.result)) this.#end(event.toolUseId);
    }
    if (event.type === 'shell_backgrounded') this.#shells.set(event.shellId, event.toolUseId);
    const shellId = event.type === 'task_completed' ? event.taskId : event.type === 'shell_killed' && event.shellId;
    if (shellId) this.#end(this.#shells.get(shellId));
  }

  /** After a turn that was cut off nobody tells how its calls have ended. */
  endTurn(): void {
    const inBackground = new Set(this.#shells.values());
    for (const callId of this.#runs.keys()) if (!inBackground.has(callId)) this.#end(callId);
  }

  dispose(): void {
    for (const callId of this.#runs.keys()) this.#end(callId);
  }

  #look(callId: string): void {
    const run = this.#runs.get(callId);
    for (const change of run?.watch.takeChanges().filter(isTelling) ?? []) this.#report(change, run!.line);
  }

  #end(callId = ''): void {
    this.#look(callId);
    this.#runs.get(callId)?.watch.dispose();
    this.#runs.delete(callId);
  }
}
