/*
 * Provides a playground page whose buttons raise toasts through sonner. A table pairs button
 * labels and dot colors with ready-made click handlers, which the small factories above it create,
 * and the page draws one button per row. The only state is the id of the last type clicked; the
 * toasts themselves are held by sonner.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useState } from 'react';
import { toast } from 'sonner';
import { Button } from '@/components/ui/button.tsx';
import { PaddedWrapper } from '../wrappers.tsx';
import { defineEntry } from './define-entry.ts';
import type { ComponentEntry } from './types.ts';

/**
 * Has no spaces, so the toast can't wrap it between words as it does with normal text.
 */
const LONG_URL =
  'https://api.example.com/v2/organizations/hoshino-works/projects/my-super-long-project-name/resources/12345/details?include=metadata&format=json';

/**
 * Returns a click handler and shows nothing yet. `show` can be `toast` itself or one of its
 * variants, since they take the same arguments. A toast raised with `toast.loading` doesn't close
 * by itself; here "Dismiss All" removes it.
 */
const plain = (show: typeof toast.info, title: string, description: string) => () => show(title, { description });

/**
 * The action only raises a second toast with the `outcome` text. Clicking "Undo", for example,
 * shows "Restored!" and restores nothing.
 */
const withAction = (title: string, description: string, label: string, outcome: string) => () =>
  toast(title, { description, action: { label, onClick: () => toast.success(outcome) } });

// oxfmt-ignore
const TOAST_TYPES = [
  ['default', 'Default', 'bg-foreground', plain(toast, 'Default toast', 'This is a basic notification.')],
  ['success', 'Success', 'bg-green-500', plain(toast.success, 'Success!', 'Your action completed successfully.')],
  ['error', 'Error', 'bg-red-500', plain(toast.error, 'Error', 'Something went wrong. Please try again.')],
  ['warning', 'Warning', 'bg-amber-500', plain(toast.warning, 'Warning', 'This action may have consequences.')],
  ['info', 'Info', 'bg-blue-500', plain(toast.info, 'Info', 'Here is some useful information.')],
  ['loading', 'Loading', 'bg-purple-500', plain(toast.loading, 'Loading...', 'Please wait while we process.')],
  ['action', 'With Action', 'bg-foreground', withAction('Session deleted', 'Your session has been removed.', 'Undo', 'Restored!')],
  ['long-url', 'With Long URL and Action', 'bg-cyan-500', withAction('Resource available', LONG_URL, 'Open', 'Opening URL...')],
] as const;

export const toastsComponents: ComponentEntry[] = [
  defineEntry({
    id: 'sonner-toasts',
    name: 'Sonner Toasts',
    category: 'Toast Messages',
    description: 'Toast notifications with different types, actions, and stacking behavior',
    component: ToastPlayground,
    wrapper: PaddedWrapper,
  }),
];

function ToastPlayground() {
  // Holds an id from the table, not a label. It starts as 'default', so the first button has the
  // ring before any click. The quick actions below leave it unchanged.
  const [lastType, setLastType] = useState('default');
  return (
    <>
      <h3 className="text-sm font-semibold">Toast Types</h3>
      <p className="mt-1 text-xs text-muted-foreground">
        Click to trigger different toast styles. Last triggered: {lastType}
      </p>
      <div className="mt-3 flex flex-wrap gap-2">
        {TOAST_TYPES.map(([id, label, dot, raise]) => (
          <Button
            key={id}
            size="sm"
            variant="outline"
            className={cn(id === lastType && 'ring-2 ring-foreground/30')}
            onClick={() => {
              setLastType(id);
              raise();
            }}
          >
            <span className={cn('size-2 rounded-full', dot)} />
            {label}
          </Button>
        ))}
      </div>
      <h3 className="mt-8 text-sm font-semibold">Quick Actions</h3>
      <div className="mt-3 flex flex-wrap gap-2">
        <Button size="sm" variant="destructive" onClick={() => toast.dismiss()}>
          Dismiss All
        </Button>
        <Button size="sm" variant="outline" onClick={loadThenSucceed}>
          Loading → Success
        </Button>
        <Button size="sm" variant="outline" onClick={stackThree}>
          Stack 3 Toasts
        </Button>
      </div>
    </>
  );
}

/**
 * Passes the id of the loading toast to the success toast, so sonner updates the same toast after
 * 2 seconds. Without the id, the loading toast would stay and a second one would appear.
 */
function loadThenSucceed(): void {
  const id = toast.loading('Processing...');
  setTimeout(() => toast.success('Done!', { id }), 2000);
}

/**
 * Starts three timers at once with delays of 0, 200 and 400 ms, so "Toast 1" to "Toast 3" arrive
 * one after another and the stacking can be seen.
 */
function stackThree(): void {
  for (const index of [0, 1, 2]) setTimeout(() => toast(`Toast ${index + 1}`), index * 200);
}
