/** What a failed model request reveals about its cause. */
export type FailureEvidence = {
  /** Machine-readable codes, the most trusted first. */
  codes: string[]
  /** Whether the client considers the failure worth another try. */
  isRetryable: boolean
  statusCode?: number
  text: string
}

/** Retries and streams wrap errors. Beyond this depth there is nothing more to learn. */
const MAX_WRAPPINGS = 6
/** A response body may be a whole web page. Its beginning says what is wrong. */
const MAX_TEXT_LENGTH = 8_000

type Fields = Record<string, unknown>
const isObject = (value: unknown): value is Fields => typeof value === 'object' && value !== null
const fieldsOf = (value: unknown): Fields => (isObject(value) ? value : {})
const textsOf = (...values: unknown[]) => values.filter((value) => typeof value === 'string')

/** The codes in the body of a failed response, the most trusted first. */
export function structuredCodes(responseBody: string | undefined): string[] {
  return codesOfBody(readJson(responseBody))
}

function codesOfBody(body: unknown): string[] {
  // When a reply fails at its start, the client passes on the stream's event, which nests its error in `response`.
  const { code, response, type, error = fieldsOf(response).error } = fieldsOf(body)
  const { details, innererror, metadata, ...own } = fieldsOf(error)
  return textsOf(
    own.code,
    own.type,
    type,
    own.status,
    ...(Array.isArray(details) ? details.map((detail) => fieldsOf(detail).reason) : []),
    fieldsOf(innererror).code,
    fieldsOf(metadata).error_type,
    own.error_type,
    code,
  )
}

/** The codes of any failed model request, whether from the response's body or from an error in the middle of a reply. */
export function providerErrorCodes(error: unknown): string[] {
  return gatherEvidence(error).codes
}

export function gatherEvidence(error: unknown): FailureEvidence {
  const links = linksOf(error)
  const isRetryable = links.some((link) => link.isRetryable === true)
  // The stored error of a failed reply has no body if the response had none.
  const response = links.find((link) => 'responseBody' in link || link.kind === 'api-call')
  if (response) {
    const body = typeof response.responseBody === 'string' ? response.responseBody : undefined
    const codes = response.statusCode === undefined ? systemCodes(links) : structuredCodes(body)
    return evidence(codes, [response.message, body], isRetryable, response.statusCode)
  }
  // When reading a model list fails, the error has only a status.
  const refused = links.find((link) => typeof link.status === 'number')
  if (refused) {
    const isPassing = [408, 409, 429].includes(Number(refused.status)) || Number(refused.status) >= 500
    return evidence([], [refused.message], isPassing, refused.status)
  }
  // An error in the middle of a reply: the stream's own event, either bare or kept by the client as `data`. The status that the client adds
  // is a guess, so it is ignored.
  const streamed = links.find((link) => !(link instanceof Error) || isObject(link.data))
  const event = streamed && errorOfEvent(isObject(streamed.data) ? streamed.data : streamed)
  const words = typeof error === 'string' ? [error] : [...links.map(({ message }) => message), fieldsOf(event?.error).message]
  return evidence([...codesOfBody(event), ...systemCodes(links)], words, isRetryable)
}

/** Brings an event into the shape of a failed response's body, with its error in `error`. */
function errorOfEvent(event: Fields): Fields {
  const failed = fieldsOf(event.response).error
  if (isObject(failed)) return { error: failed }
  return isObject(event.error) ? event : { error: event }
}

/** The system's codes for a failed connection. */
const systemCodes = (links: Fields[]) => textsOf(...links.filter((link) => link instanceof Error).map(({ code }) => code))

function evidence(codes: string[], words: unknown[], isRetryable: boolean, status?: unknown): FailureEvidence {
  const text = textsOf(...words)
    .join('\n')
    .slice(0, MAX_TEXT_LENGTH)
  return { codes, isRetryable, ...(typeof status === 'number' && { statusCode: status }), text }
}

/** The error and everything it wraps: the last of several attempts, or the cause. */
function linksOf(error: unknown): Fields[] {
  const links: Fields[] = []
  let link = error
  while (isObject(link) && links.length < MAX_WRAPPINGS) {
    links.push(link)
    link = link.lastError ?? link.cause
  }
  return links
}

function readJson(text: string | undefined): unknown {
  if (!text) return undefined
  try {
    // Google's OpenAI-compatible API wraps the error in a list.
    return [JSON.parse(text) as unknown].flat()[0]
  } catch {
    // The body is a proxy's page or was cut off. The status and the wording still help.
    return undefined
  }
}
