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
  const { code, error, type } = fieldsOf(body)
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
  const response = links.find((link) => typeof link.statusCode === 'number' || typeof link.responseBody === 'string')
  if (response) {
    const body = typeof response.responseBody === 'string' ? response.responseBody : undefined
    return evidence(structuredCodes(body), [response.message, body], numberOf(response.statusCode), response.isRetryable === true)
  }
  // A failed read of a model list carries its status alone.
  const refused = links.find((link) => typeof link.status === 'number')
  if (refused) {
    const status = numberOf(refused.status)
    return evidence(
      [],
      [refused.message],
      status,
      status !== undefined && (status === 408 || status === 409 || status === 429 || status >= 500),
    )
  }
  // An error of a stream comes as the event's own object, bare or inside `error`.
  const [outer = {}] = links
  const streamed = outer instanceof Error ? [] : codesOfBody(isObject(outer.error) ? outer : { error: outer })
  const thrown = links.filter((link) => link instanceof Error).map(({ code }) => code)
  const words = typeof error === 'string' ? [error] : [...links.map(({ message }) => message), fieldsOf(outer.error).message]
  return evidence(
    [...streamed, ...textsOf(...thrown)],
    words,
    undefined,
    links.some(({ isRetryable }) => isRetryable === true),
  )
}

function evidence(codes: string[], words: unknown[], statusCode: number | undefined, isRetryable: boolean): FailureEvidence {
  const text = textsOf(...words)
    .join('\n')
    .slice(0, MAX_TEXT_LENGTH)
  return { codes, isRetryable, ...(statusCode !== undefined && { statusCode }), text }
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

const numberOf = (value: unknown) => (typeof value === 'number' ? value : undefined)

function readJson(text: string | undefined): unknown {
  if (!text) return undefined
  try {
    return JSON.parse(text)
  } catch {
    // A proxy's page or a cut body: status and words still decide.
    return undefined
  }
}
