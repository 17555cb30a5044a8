import type { WebSearchResults } from '@tesselwick/workspace/lib/agent-tools/tools/web.ts'

/** Why a search found nothing to answer with; the types are those of the tool's output. */
type SearchError = { errorMessage: string; errorType: string; responseBody?: string; busy?: boolean }

/** What a backend answers. An error ends its answers; results stand in for those before them. */
export type SearchAnswer = { ok: true; results: WebSearchResults } | ({ ok: false } & SearchError)

/** What of a chat a search is for. */
export type SearchCall = { chatId: string; query: string; sessionId: string; signal: AbortSignal }
