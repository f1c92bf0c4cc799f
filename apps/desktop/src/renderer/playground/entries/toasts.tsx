/*
 * Fires toasts from buttons, to judge their looks, actions and stacking. The table of types drives
 * the upper row of buttons, and the quick actions below dismiss, replace or stack toasts. The
 * component keeps the last type for the highlight and writes its isOnCanvas prop to an atom shared
 * with the stage's toaster. The toasts themselves live outside this component's state.
 */
import { cn } from '@velto/ui';
import { useSetAtom } from 'jotai';
import { useEffect, useState } from 'react';
import { Button } from '../../components/ui/button.tsx';
import { toast } from '../../components/ui/toaster.tsx';
import { entry } from '../registry/entry.ts';
import { toastsOnCanvasAtom } from '../stage/StageToaster.tsx';
import { Row } from './frames.tsx';

/**
 * Has no spaces, which makes it a test for how a toast breaks a long word.
 */
const LONG_URL =
  'https://api.example.com/v2/organizations/acme/projects/a-project-with-a-very-long-name/resources/1234567890/details?include=all&format=json';
/**
 * Pressing the action just shows a second toast with the answer; nothing is restored or opened.
 */
const answering = (label: string, answer: string) => ({ label, onClick: () => toast.success(answer) });

/**
 * The id is both the React key and the text shown as last triggered, so it must be unique. The
 * calls are wrapped in functions, as a direct call would show the toasts while the module loads.
 */
const TOAST_TYPES = [
  {
    id: 'default',
    label: 'Default',
    dot: 'bg-foreground',
    fire: () => toast('Default toast', { description: 'This is a basic notification.' }),
  },
  {
    id: 'success',
    label: 'Success',
    dot: 'bg-success',
    fire: () => toast.success('Success!', { description: 'Your action completed successfully.' }),
  },
  {
    id: 'error',
    label: 'Error',
    dot: 'bg-destructive',
    fire: () => toast.error('Error', { description: 'Something went wrong. Please try again.' }),
  },
  {
    id: 'warning',
    label: 'Warning',
    dot: 'bg-info',
    fire: () => toast.warning('Warning', { description: 'This action may have consequences.' }),
  },
  {
    id: 'info',
    label: 'Info',
    dot: 'bg-[#3b82f6]',
    fire: () => toast.info('Info', { description: 'Here is some useful information.' }),
  },
  {
    id: 'loading',
    label: 'Loading',
    dot: 'bg-accent',
    // The returned id isn't kept, so no code here turns this toast into a result later, unlike
    // loadThenSucceed.
    fire: () => toast.loading('Loading...', { description: 'Please wait while we process.' }),
  },
  {
    id: 'action',
    label: 'With Action',
    dot: 'bg-foreground',
    fire: () =>
      toast('Session deleted', {
        description: 'Your session has been removed.',
        action: answering('Undo', 'Restored!'),
      }),
  },
  {
    id: 'long-url',
    label: 'With Long URL and Action',
    dot: 'bg-[#06b6d4]',
    fire: () => toast('Resource available', { description: LONG_URL, action: answering('Open', 'Opening URL...') }),
  },
];

function loadThenSucceed() {
  const id = toast.loading('Processing...');
  // Passes on the id of the loading toast, so that after two seconds the success takes its place
  // instead of joining it as a second toast.
  setTimeout(() => toast.success('Done!', { id }), 2000);
}

function stackThree() {
  // Spreads the calls over time, at 0, 200 and 400 ms, so the stack can be watched as it grows.
  // The loop binds a new number per round, so the callbacks print 1, 2 and 3.
  for (const number of [1, 2, 3]) setTimeout(() => toast(`Toast ${number}`), (number - 1) * 200);
}

function ToastPlayground({ isOnCanvas }: { isOnCanvas: boolean }) {
  const setLook = useSetAtom(toastsOnCanvasAtom);
  // The toaster is drawn elsewhere, so the look reaches it through the atom rather than through
  // props.
  useEffect(() => setLook(isOnCanvas), [isOnCanvas, setLook]);
  // Starts as 'default', which marks that button before anything has been fired.
  const [last, setLast] = useState('default');
  // Serves the typed buttons alone; the quick actions leave the highlight where it was.
  const choose = ({ id, fire }: (typeof TOAST_TYPES)[number]) => {
    setLast(id);
    fire();
  };
  return (
    <div className="flex max-w-lg flex-col gap-2">
      <h2 className="font-semibold">Toast Types</h2>
      <p className="text-muted">
        Click to trigger different toast styles. Last triggered: <span className="font-medium">{last}</span>
      </p>
      <Row>
        {TOAST_TYPES.map((type) => (
          <Button
            key={type.id}
            variant="outline"
            className={cn(type.id === last && 'ring-accent')}
            onClick={() => choose(type)}
          >
            <span className={cn('size-2 rounded-full', type.dot)} />
            {type.label}
          </Button>
        ))}
      </Row>
      <h2 className="mt-4 font-semibold">Quick Actions</h2>
      <Row>
        <Button variant="secondary" className="text-destructive-ink" onClick={() => toast.dismiss()}>
          Dismiss All
        </Button>
        <Button variant="secondary" onClick={loadThenSucceed}>
          Loading → Success
        </Button>
        <Button variant="secondary" onClick={stackThree}>
          Stack 3 Toasts
        </Button>
      </Row>
    </div>
  );
}

/**
 * The control starts off the canvas, and the variant shows the same buttons with the other look of
 * the toaster.
 */
export const entries = [
  entry(ToastPlayground, {
    id: 'toasts',
    name: 'Toasts',
    category: 'Toast Messages',
    description: 'Toast notifications with different types, actions, and stacking behavior',
    controls: { isOnCanvas: false },
    variants: { 'On the canvas': { isOnCanvas: true } },
  }),
];
