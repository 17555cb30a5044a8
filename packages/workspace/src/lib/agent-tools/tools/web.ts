import { z } from 'zod'

export const WebFetchInputSchema = z.object({
  url: z.string().describe('The address of the page, beginning with http:// or https://.'),
  format: z
    .enum(['markdown', 'html'])
    .optional()
    .describe('The form to get an HTML page in. Markdown unless you need the page as it was sent.'),
  maxCharacters: z.number().optional().describe('The most characters of text to get.'),
  maxAgeSeconds: z.number().optional().describe('The oldest stored copy that will do, in seconds; 0 always asks the site.'),
  timeout: z.number().optional().describe('How many seconds the whole request may take.'),
})

export const WebFetchOutputSchema = z.discriminatedUnion('state', [
  z.object({
    state: z.literal('success'),
    /** The page's address after all redirects. */
    url: z.string(),
    contentType: z.string(),
    /** The format of `text`. */
    format: z.enum(['markdown', 'html']),
    text: z.string(),
    truncated: z.boolean(),
    title: z.string().optional(),
    /** The file with the full text, if `text` was cut. */
    fullTextPath: z.string().optional(),
    cachedAgeMs: z.number().optional(),
  }),
  z.object({ state: z.literal('failure'), url: z.string(), errorMessage: z.string() }),
])

export const WebSearchInputSchema = z.object({ query: z.string().describe('What to look for, as you would ask it.') })

export const RequestUsageSchema = z.object({
  inputTokens: z.number().optional(),
  outputTokens: z.number().optional(),
  totalTokens: z.number().optional(),
})

/** The connection that served a request, for display on a card. */
export const AnsweringProviderSchema = z.object({ displayName: z.string().optional(), id: z.string(), type: z.string() })

export const ExcerptSourceSchema = z.object({
  url: z.string(),
  title: z.string().optional(),
  /** The matching passages. May be empty. */
  text: z.string(),
  publishedDate: z.string().optional(),
  author: z.string().optional(),
  image: z.string().optional(),
  favicon: z.string().optional(),
  /** Only set in requests to the model: an earlier search returned the same excerpt. `position` counts from 1. */
  sameAs: z.object({ position: z.number(), query: z.string() }).optional(),
})

const WebSearchResultsSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('excerpts'), sources: z.array(ExcerptSourceSchema) }),
  /** Written by a model that searched the web. Grows while the call runs. */
  z.object({
    kind: z.literal('summary'),
    modelId: z.string(),
    modelIdServed: z.string().optional(),
    provider: AnsweringProviderSchema,
    sources: z.array(z.object({ title: z.string().optional(), url: z.string() })),
    text: z.string(),
    usage: RequestUsageSchema,
  }),
])
export type WebSearchResults = z.infer<typeof WebSearchResultsSchema>

export const WebSearchOutputSchema = z.discriminatedUnion('state', [
  z.object({ state: z.literal('success'), results: WebSearchResultsSchema }),
  z.object({
    state: z.literal('failure'),
    errorMessage: z.string(),
    /** `invalid-query`, `no-search-backend`, `not-authenticated`, `api-call` or an error type of the platform. */
    errorType: z.string(),
    responseBody: z.string().optional(),
    /** The platform was overloaded. */
    busy: z.boolean().optional(),
  }),
])
