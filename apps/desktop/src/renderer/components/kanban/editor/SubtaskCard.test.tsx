/*
 * Checks that inserting another subtask's result into a prompt leaves the user in the prompt with
 * the caret at its end.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, expect, it } from 'vitest';
import { SubtaskCard } from './SubtaskCard.tsx';
import { graphOfSubtasks, tellResult, type EditorSubtask } from './task-spec-form.ts';

afterEach(cleanup);

/**
 * Holds the rows in state, as the editor would. The change made by `tellResult` thus comes back to
 * the card as a new prompt, without which the field would keep its old text.
 */
function Second({ given }: { given: EditorSubtask[] }) {
  const [rows, setRows] = useState(given);
  const row = rows[1]!;
  return (
    <SubtaskCard
      row={row}
      rows={rows}
      graph={graphOfSubtasks(rows)}
      groups={[]}
      inheritedModel=""
      onChange={() => {}}
      onTellResult={(uid) => setRows(tellResult(rows, row.uid, uid))}
      onRemove={() => {}}
    />
  );
}

it('who inserts the result of another subtask goes on writing behind it', () => {
  const pick = { uid: 'a', title: 'Pick', prompt: 'Choose one', dependsOn: [] };
  render(<Second given={[pick, { uid: 'b', title: 'Cook', prompt: 'Cook it', dependsOn: ['a'] }]} />);
  fireEvent.click(screen.getByRole('button', { name: '${nodes.pick.output}' }));
  // Takes whatever has the focus instead of looking up the prompt, so the checks below fail if the
  // focus stayed on the button or was lost with it.
  const field = document.activeElement as HTMLTextAreaElement;
  expect(field.value).toBe('Cook it\n\n${nodes.pick.output}');
  expect(field.selectionStart).toBe(field.value.length);
});
