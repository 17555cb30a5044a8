type Details = { cause?: unknown }

/** A failure of the model catalog: its `type` survives where the class does not, as in a window. */
class GatewayError<Type extends string> extends Error {
  readonly type: Type
  constructor(type: Type, message: string, { cause }: Details = {}) {
    super(message, cause === undefined ? undefined : { cause })
    this.name = type
    this.type = type
  }
}

class FetchError extends GatewayError<'gateway-fetch-error'> {
  /** The HTTP status, when there was a response. */
  readonly status: number | undefined
  constructor(message: string, { status, ...details }: Details & { status?: number } = {}) {
    super('gateway-fetch-error', message, details)
    this.status = status
  }
}

/** One class for a `type` whose failures carry nothing of their own. */
function kind<Type extends string>(type: Type) {
  return class extends GatewayError<Type> {
    constructor(message: string, details?: Details) {
      super(type, message, details)
    }
  }
}

/** What model lists, routing and key checks answer when they fail. */
export const TypedError = {
  /** The connection that a model needs is saved, but this computer's keyring does not open its key. */
  KeysLocked: kind('gateway-keys-locked-error'),
  /** A provider request failed. */
  Fetch: FetchError,
  /** A model address or connection that does not exist. */
  NotFound: kind('gateway-not-found-error'),
  /** A connection that exists but does not list the model. */
  NotListed: kind('gateway-not-listed-error'),
  /** An address or a provider's answer that does not validate. */
  Parse: kind('gateway-parse-error'),
  Unknown: kind('gateway-unknown-error'),
  /** A key check refused the key. */
  VerificationFailed: kind('gateway-verification-failed-error'),
}
export type TypedError = InstanceType<(typeof TypedError)[keyof typeof TypedError]>
