// Wording that providers write for people. Consulted last, because any release may change it.

/** The account isn't allowed any requests: for a free plan without this model, the message says "limit: 0". */
export const NO_ALLOWANCE_PATTERN = /\blimit: 0(?![.\d])|not (?:available|included) (?:on|in|with) (?:your|the free)\b/i

/** A quota that frees up again within moments also says "exceeded your current quota", but adds when to retry. */
export const SPENT_ALLOWANCE_PATTERN =
  /exceeded your current quota(?![\s\S]*retry in)|(?:usage|spending|credit|daily|weekly|monthly) limit (?:has been |was )?(?:reached|exceeded)|(?:reached|hit|exceeded) your (?:\w+ ){0,2}(?:usage|spending|daily|weekly|monthly) (?:limit|quota)|(?:insufficient|out of|no) (?:balance|credits|funds|quota)\b/i

export const INVALID_KEY_PATTERN =
  /(?:invalid|incorrect|malformed|expired|missing) (?:x-)?api[ _-]?key|api[ _-]?key (?:is |was |has )?(?:not valid|invalid|incorrect|malformed|expired|missing|not found)/i

export const CONTENT_POLICY_PATTERN =
  /violat\w* (?:\S+ ){0,6}(?:polic|guidelines|terms)|content (?:management )?policy|flagged (?:as|by|for) |(?:rejected|blocked) by (?:the|our) safety|inappropriate content/i

/** The message is about one of the files. */
export const ONE_FILE_PATTERNS = [
  /could not process (?:image|pdf|document)/i,
  /unable to process input image/i,
  /image exceeds \S+ ?MB/i,
  /image dimensions exceed/i,
  /invalid (?:base64 )?image/i,
  /unsupported image/i,
  /pdf (?:specified )?(?:was|is) (?:not valid|invalid|password)/i,
]

export const UNSENDABLE_CONTENT_PATTERNS = [
  ...ONE_FILE_PATTERNS,
  /too many (?:images|documents|pdf pages)/i,
  /maximum (?:of|number of) \d* ?(?:images|documents|pdf pages)/i,
  /(?:does not|doesn't|do not) support (?:image|pdf|file|audio|video|vision)/i,
  /no endpoints found that support (?:image|file|audio|video)/i,
  /image(?:s|_url| input)? (?:is|are) (?:not|only) supported/i,
  /at most \d+ (?:image|audio|video)/i,
  /not a multimodal model|unknown variant `image_url`/i,
]

export const CONTEXT_OVERFLOW_PATTERNS = [
  /(?:prompt|input|request|context) (?:is |was )?too (?:long|large)/i,
  /context (?:length|window|size|limit)/i,
  /maximum prompt length/i,
  /input token count .{0,80}exceeds/i,
  /too many (?:input |prompt )?tokens/i,
  /reduce the length of/i,
]

/** Messages about limits per minute and about the reply's length also mention tokens. */
export const NOT_CONTEXT_OVERFLOW_PATTERNS = [
  /tokens per (?:minute|day|hour)/i,
  /rate limit/i,
  /max_(?:completion_|output_)?tokens\S* (?:is too large|must be|cannot exceed)/i,
]
