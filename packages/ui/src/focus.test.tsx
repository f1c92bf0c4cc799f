/*
 * Opens a real menu twice and watches where the focus ends: back on its button after Escape, and
 * in the new field after a choice. The two runs differ only in when the field comes, at the click
 * or once the menu has finished closing.
 */
import { Menu } from '@base-ui/react/menu';
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, expect, it } from 'vitest';
import { DropdownMenu, DropdownMenuTrigger, StyledDropdownMenuContent } from './widgets/DropdownMenu.tsx';

afterEach(cleanup);

/** What its one item leads to comes while the menu is closing, or in the moment in which it goes. */
function Card({ isLate }: { isLate: boolean }) {
  const [isNaming, setNaming] = useState(false);
  // Holds the choice until the closing is complete. Escape leaves it false, so the first round
  // brings no field.
  const [isChosen, setChosen] = useState(false);
  return (
    <>
      <DropdownMenu onOpenChangeComplete={(isOpen) => !isOpen && isChosen && setNaming(true)}>
        <DropdownMenuTrigger>
          <button type="button">More</button>
        </DropdownMenuTrigger>
        <StyledDropdownMenuContent>
          <Menu.Item onClick={() => (isLate ? setChosen(true) : setNaming(true))}>Rename</Menu.Item>
        </StyledDropdownMenuContent>
      </DropdownMenu>
      {isNaming && <input autoFocus />}
    </>
  );
}

it.each([false, true])(
  'a menu leaves the focus to the field that it has opened, also to a late one: %s',
  async (isLate) => {
    render(<Card isLate={isLate} />);
    const more = screen.getByRole('button');
    const open = async () => {
      // The click that fireEvent sends moves no focus by itself.
      more.focus();
      fireEvent.click(more);
      return screen.findByRole('menuitem');
    };
    fireEvent.keyDown(await open(), { key: 'Escape' });
    await waitFor(() => expect(screen.queryByRole('menu')).toBeNull());
    await waitFor(() => expect(document.activeElement).toBe(more));
    fireEvent.click(await open());
    await waitFor(() => expect(screen.queryByRole('menu')).toBeNull());
    // A return of the focus that comes shortly after the menu has gone would be missed by a check
    // made at once.
    await new Promise((resolve) => setTimeout(resolve, 20));
    expect(document.activeElement).toBe(screen.getByRole('textbox'));
  },
);
