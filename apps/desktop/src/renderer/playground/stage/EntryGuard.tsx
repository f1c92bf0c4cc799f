/*
 * Catches an error thrown while its children render and shows the stack in their place, so that a
 * broken entry explains itself instead of leaving the stage blank.
 */
import { Component, type ReactNode } from 'react';

/** Shows why an entry failed, in its place. */
export class EntryGuard extends Component<{ children: ReactNode }, { failure?: Error }> {
  override state: { failure?: Error } = {};

  static getDerivedStateFromError(failure: Error) {
    return { failure };
  }

  override render() {
    const { failure } = this.state;
    // The failure is never reset; showing the children again takes a new mount.
    if (!failure) return this.props.children;
    return (
      <pre
        data-stage
        data-stage-failure
        role="alert"
        className="text-destructive-ink h-full overflow-auto p-6 font-mono text-sm whitespace-pre-wrap"
      >
        {failure.stack ?? String(failure)}
      </pre>
    );
  }
}
