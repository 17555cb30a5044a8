/**
 * The expected failures of the workspace's operations, answered in a result and never thrown across
 * them. Callers branch on `type`.
 */
export const TypedError = {
  /** A call to an outside service failed. */
  APICall: class APICall extends Error {
    readonly type = 'workspace-api-call-error'
    /** What the service answered, when it did. */
    readonly responseBody: string | undefined
    constructor(message: string, options: { cause?: unknown; responseBody?: string } = {}) {
      super(message, options)
      this.responseBody = options.responseBody
    }
  },
  /** What was to be made is there already, or its place cannot be taken. */
  Conflict: errorOfType('workspace-conflict-error'),
  /** A file operation failed; `fileSystemError` makes one of what was thrown. */
  FileSystem: errorOfType('workspace-filesystem-error'),
  /** A name or value given by the person or a caller is not acceptable. */
  InvalidInput: errorOfType('workspace-invalid-input-error'),
  /** The chat, session, item or skill asked for does not exist. */
  NotFound: errorOfType('workspace-not-found-error'),
  /** Stored or given text does not parse or does not pass its schema. */
  Parse: errorOfType('workspace-parse-error'),
  /** The model's provider cannot do what was asked. */
  ProviderLimitation: errorOfType('workspace-provider-limitation-error'),
  /** The key-value storage failed. */
  Storage: errorOfType('workspace-storage-error'),
  Unknown: errorOfType('workspace-unknown-error'),
}

export type TypedError = InstanceType<(typeof TypedError)[keyof typeof TypedError]>

/** What a file operation threw, as the failure that its caller answers. */
export function fileSystemError(thrown: unknown) {
  const message = thrown instanceof Error ? thrown.message : ''
  return new TypedError.FileSystem(message || 'Unknown error', { cause: thrown })
}

function errorOfType<Type extends string>(type: Type) {
  return class extends Error {
    readonly type = type
    constructor(message: string, options: { cause?: unknown } = {}) {
      super(message, options)
    }
  }
}
