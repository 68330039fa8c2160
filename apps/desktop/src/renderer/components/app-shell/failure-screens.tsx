import { Component, type ReactNode } from 'react';
import { Button } from '@/components/ui/button.tsx';
import { reportCrash } from '@/lib/crash-reports.ts';

/**
 * Surrounds the whole application. Its error message uses neither the theme nor the store, because one of them may have
 * caused the crash.
 */
export class CrashBoundary extends Component<{ children: ReactNode }> {
  override state = { hasCrashed: false, isReported: false };

  static getDerivedStateFromError() {
    return { hasCrashed: true };
  }

  override componentDidCatch(error: unknown): void {
    void reportCrash(error).then((isReported) => this.setState({ isReported }));
  }

  override render(): ReactNode {
    return this.state.hasCrashed ? <CrashFallback isReported={this.state.isReported} /> : this.props.children;
  }
}

function CrashFallback({ isReported }: { isReported: boolean }) {
  const advice = `Please restart the app.${isReported ? ' The error has been reported.' : ''}`;
  return (
    <FailureScreen title="Something went wrong" text={advice} action="Reload" onAction={() => location.reload()} />
  );
}

interface FailureScreenProps {
  title: string;
  text: string;
  /**
   * The label of the button. Without a label, there is no button. Leave it out if the application repeats the failed
   * action by itself.
   */
  action?: string;
  onAction?: () => void;
}

export function FailureScreen(props: FailureScreenProps) {
  return (
    <div
      role="alert"
      className="flex h-screen flex-col items-center justify-center gap-2 bg-background p-8 text-center"
    >
      <h1 className="text-base font-medium">{props.title}</h1>
      <p className="max-w-md text-sm wrap-anywhere whitespace-pre-line text-muted-foreground">{props.text}</p>
      {props.action && (
        <Button variant="outline" className="mt-3" onClick={props.onAction}>
          {props.action}
        </Button>
      )}
    </div>
  );
}
