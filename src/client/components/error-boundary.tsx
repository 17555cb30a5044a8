import { Component, type ErrorInfo, type ReactNode } from 'react'

type ErrorBoundaryProps = {
  children?: ReactNode
  fallback: (error: unknown) => ReactNode
  onError?: (error: unknown, info: ErrorInfo) => void
  /** What is drawn. Another version of it is tried anew. */
  version?: unknown
}
type ErrorBoundaryState = { failure?: { error: unknown }; version?: unknown }

/** Draws the fallback once something inside has failed while it was drawn. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, ErrorBoundaryState> {
  state: ErrorBoundaryState = { version: this.props.version }

  static getDerivedStateFromError(error: unknown): ErrorBoundaryState {
    return { failure: { error } }
  }

  static getDerivedStateFromProps({ version }: ErrorBoundaryProps, state: ErrorBoundaryState): ErrorBoundaryState | null {
    return Object.is(version, state.version) ? null : { failure: undefined, version }
  }

  componentDidCatch(error: unknown, info: ErrorInfo) {
    this.props.onError?.(error, info)
  }

  render() {
    const { failure } = this.state
    return failure ? this.props.fallback(failure.error) : this.props.children
  }
}
