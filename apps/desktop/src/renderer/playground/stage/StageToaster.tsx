import { atom, useAtomValue } from 'jotai';
import { Toaster } from '../../components/ui/toaster.tsx';

/** Not the window's own atom for the open canvas, which would outlast the entry. */
export const toastsOnCanvasAtom = atom(false);

export const StageToaster = () => <Toaster onCanvas={useAtomValue(toastsOnCanvasAtom)} />;
