type Details = { cause?: unknown }

/** A failure of the model catalog. Check its `type` where the class is lost, as in a window. */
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

/** Makes an error class for a `type` that carries no data of its own. */
function kind<Type extends string>(type: Type) {
  return class extends GatewayError<Type> {
    constructor(message: string, details?: Details) {
      super(type, message, details)
    }
  }
}

/** The errors of model lists, routing and key checks. */
export const TypedError = {
  /** The connection that a model needs is saved, but this computer's keyring can't decrypt its key. */
  KeysLocked: kind('gateway-keys-locked-error'),
  /** The chat's own connection can't be used, and the person hasn't said whether another one may continue. */
  MayNotContinue: kind('gateway-may-not-continue-error'),
  /** A provider request failed. */
  Fetch: FetchError,
  /** A model address or connection that does not exist. */
  NotFound: kind('gateway-not-found-error'),
  /** A connection that exists but does not list the model. */
  NotListed: kind('gateway-not-listed-error'),
  /** A model address or a provider's response that isn't valid. */
  Parse: kind('gateway-parse-error'),
  Unknown: kind('gateway-unknown-error'),
  /** A key check refused the key. */
  VerificationFailed: kind('gateway-verification-failed-error'),
}
export type TypedError = InstanceType<(typeof TypedError)[keyof typeof TypedError]>
