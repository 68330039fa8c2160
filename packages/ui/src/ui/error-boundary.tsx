import { Component, type ReactNode } from 'react';

interface Props {
  /** Names the failed component in the log. */
  name: string;
  /** Shown instead of the failed children. By default, a short message is shown. */
  fallback?: ReactNode | ((error: unknown) => ReactNode);
  /**
   * After a failure, the children are rendered again as soon as this value changes. It is usually the data that they
   * show.
   */
  resetKey?: unknown;
  onFailure?: (error: unknown) => unknown;
  children: ReactNode;
}

interface State {
  hasFailed: boolean;
  error?: unknown;
  resetKey: unknown;
}

/** If the children fail to render, only they are replaced, and the rest of the page stays. */
export class ErrorBoundary extends Component<Props, State> {
  override state: State = { hasFailed: false, resetKey: this.props.resetKey };

  static getDerivedStateFromError(error: unknown): Partial<State> {
    return { hasFailed: true, error };
  }

  static getDerivedStateFromProps({ resetKey }: Props, state: State): State | null {
    return Object.is(resetKey, state.resetKey) ? null : { hasFailed: false, resetKey };
  }

  override componentDidCatch(error: unknown): void {
    console.warn(`[${this.props.name}] Render failed:`, error);
    this.props.onFailure?.(error);
  }

  override render(): ReactNode {
    if (!this.state.hasFailed) return this.props.children;
    if (typeof this.props.fallback === 'function') return this.props.fallback(this.state.error);
    if (this.props.fallback !== undefined) return this.props.fallback;
    return (
      <p role="alert" className="px-3 py-2 text-[13px] text-destructive">
        この内容を表示できませんでした。
      </p>
    );
  }
}
