import { Component, type ErrorInfo, type ReactNode } from 'react'

type ErrorBoundaryProps = {
  children?: ReactNode
  fallback: (error: unknown) => ReactNode
  onError?: (error: unknown, info: ErrorInfo) => void
  /** Identifies the content. After an error, a new version is tried again. */
  version?: unknown
}
type ErrorBoundaryState = { failure?: { error: unknown }; version?: unknown }

/** Shows the fallback once something inside has thrown while rendering. */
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
