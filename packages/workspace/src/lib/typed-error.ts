/**
 * The errors that the workspace's operations are expected to return. They are part of a `Result` and never thrown. Callers decide by
 * `type`.
 */
export const TypedError = {
  /** A call to an outside service failed. */
  APICall: class APICall extends Error {
    readonly type = 'workspace-api-call-error'
    /** The service's response, if there was one. */
    readonly responseBody: string | undefined
    constructor(message: string, options: { cause?: unknown; responseBody?: string } = {}) {
      super(message, options)
      this.responseBody = options.responseBody
    }
  },
  /** The thing to create already exists, or its place is taken. */
  Conflict: errorOfType('workspace-conflict-error'),
  /** A file operation failed. Use `fileSystemError` to make this from a thrown error. */
  FileSystem: errorOfType('workspace-filesystem-error'),
  /** A name or value given by the person or a caller is not acceptable. */
  InvalidInput: errorOfType('workspace-invalid-input-error'),
  /** A thing can't go to the trash, and can only be deleted for good. */
  NoTrash: errorOfType('workspace-no-trash-error'),
  /** The chat, session, item or skill asked for does not exist. */
  NotFound: errorOfType('workspace-not-found-error'),
  /** A text can't be parsed or doesn't match its schema. */
  Parse: errorOfType('workspace-parse-error'),
  /** The model's provider doesn't support the request. */
  ProviderLimitation: errorOfType('workspace-provider-limitation-error'),
  /** Reading or writing a chat's records failed. */
  Storage: errorOfType('workspace-storage-error'),
  Unknown: errorOfType('workspace-unknown-error'),
}

export type TypedError = InstanceType<(typeof TypedError)[keyof typeof TypedError]>

/** Turns whatever a file operation threw into an error for the caller. */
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
