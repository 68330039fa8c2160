import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { AlertCircle } from 'lucide-react';
import { Children, isValidElement, type JSXElementConstructor, type ReactElement, type ReactNode } from 'react';
import { PanelNote } from '@/components/ui/panel.tsx';

/** Messages that replace the content. If several are set, the first one is shown. */
export interface ContentStateProps {
  loading?: boolean;
  error?: string;
  empty?: string;
}

/**
 * Shows the content, or a message in its place. With `isPart`, the message is only one row of grey text, which fits
 * into a table or a list.
 */
export function ContentState({
  loading,
  error,
  empty,
  isPart,
  children,
}: ContentStateProps & { isPart?: boolean; children: ReactNode }) {
  if (loading) {
    return (
      <div className="flex flex-1 items-center justify-center py-8 text-muted-foreground">
        <Spinner />
      </div>
    );
  }
  if (!error && !empty) return children;
  if (!isPart) return error ? <PageError error={error} /> : <PanelNote>{empty}</PanelNote>;
  return (
    <p role="status" className="p-4 text-sm wrap-anywhere text-muted-foreground select-text">
      {error || empty}
    </p>
  );
}

/** Returns the children that are elements of the given component. */
export function partsOf<Props>(children: ReactNode, part: JSXElementConstructor<Props>): ReactElement<Props>[] {
  return Children.toArray(children).filter(
    (child): child is ReactElement<Props> => isValidElement(child) && child.type === part,
  );
}

function PageError({ error }: { error: string }) {
  return (
    <div role="alert" className="m-auto flex max-w-md flex-col items-center gap-2 px-6 text-center">
      <AlertCircle className="mb-1 size-[40px] text-destructive" strokeWidth={1.5} />
      <p className="text-sm font-medium">コンテンツの読み込みに失敗しました</p>
      <p className="text-xs wrap-anywhere text-muted-foreground select-text">{error}</p>
    </div>
  );
}
