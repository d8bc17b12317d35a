import { Component, type ReactNode } from 'react';

interface ErrorBoundaryProps {
  /** Stands in for what failed to draw; `again` draws it anew. */
  fallback(again: () => void): ReactNode;
  onFailure?(): void;
  children: ReactNode;
}

/** Keeps a part that fails to draw from taking the rest of the window along. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override componentDidCatch() {
    this.props.onFailure?.();
  }

  override render() {
    return this.state.failed ? this.props.fallback(() => this.setState({ failed: false })) : this.props.children;
  }
}
