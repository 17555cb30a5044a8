/** What a failed model request says about itself. */
export type FailureEvidence = {
  /** Codes written for programs, the most trusted first. */
  codes: string[]
  /** The client's own view: whether the status is worth another try. */
  isRetryable: boolean
  statusCode?: number
  text: string
}

/** Errors are wrapped by retries and by streams; deeper than this nothing says more. */
const MAX_WRAPPINGS = 6
/** A body may be a whole page; its first words say what is wrong. */
const MAX_TEXT_LENGTH = 8_000

type Fields = Record<string, unknown>
const isObject = (value: unknown): value is Fields => typeof value === 'object' && value !== null
const fieldsOf = (value: unknown): Fields => (isObject(value) ? value : {})
const textsOf = (...values: unknown[]) => values.filter((value) => typeof value === 'string')

/** The codes of a failed response's body, in the order in which they are worth trusting. */
export function structuredCodes(responseBody: string | undefined): string[] {
  return codesOfBody(readJson(responseBody))
}

function codesOfBody(body: unknown): string[] {
  // Where a reply fails as it begins, the client hands on the event that said so, which holds its error deeper.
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

/** The codes of any failure of a model request: of its response's body, or of an error in the middle of a reply. */
export function providerErrorCodes(error: unknown): string[] {
  return gatherEvidence(error).codes
}

export function gatherEvidence(error: unknown): FailureEvidence {
  const links = linksOf(error)
  const isRetryable = links.some((link) => link.isRetryable === true)
  const response = links.find((link) => 'responseBody' in link)
  if (response) {
    const body = typeof response.responseBody === 'string' ? response.responseBody : undefined
    const codes = response.statusCode === undefined ? systemCodes(links) : structuredCodes(body)
    return evidence(codes, [response.message, body], isRetryable, response.statusCode)
  }
  // A failed read of a model list carries its status alone.
  const refused = links.find((link) => typeof link.status === 'number')
  if (refused) {
    const isPassing = [408, 409, 429].includes(Number(refused.status)) || Number(refused.status) >= 500
    return evidence([], [refused.message], isPassing, refused.status)
  }
  // An error in the middle of a reply: the stream's own event, bare or kept by the client as `data`. The
  // status that the client adds to it is a guess.
  const streamed = links.find((link) => !(link instanceof Error) || isObject(link.data))
  const event = streamed && errorOfEvent(isObject(streamed.data) ? streamed.data : streamed)
  const words = typeof error === 'string' ? [error] : [...links.map(({ message }) => message), fieldsOf(event?.error).message]
  return evidence([...codesOfBody(event), ...systemCodes(links)], words, isRetryable)
}

/** The event as a failed response's body would be: its error inside `error`. */
function errorOfEvent(event: Fields): Fields {
  const failed = fieldsOf(event.response).error
  if (isObject(failed)) return { error: failed }
  return isObject(event.error) ? event : { error: event }
}

/** What the system says of a connection that failed. */
const systemCodes = (links: Fields[]) => textsOf(...links.filter((link) => link instanceof Error).map(({ code }) => code))

function evidence(codes: string[], words: unknown[], isRetryable: boolean, status?: unknown): FailureEvidence {
  const text = textsOf(...words)
    .join('\n')
    .slice(0, MAX_TEXT_LENGTH)
  return { codes, isRetryable, ...(typeof status === 'number' && { statusCode: status }), text }
}

/** The error, then what it wraps: the last of several attempts, or its cause. */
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
    // Google answers clients of OpenAI's kind with a list of one.
    return [JSON.parse(text) as unknown].flat()[0]
  } catch {
    // A proxy's page or a cut body: status and words still decide.
    return undefined
  }
}
