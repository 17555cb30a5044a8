import type { WebSearchResults } from '@tesselwick/workspace/lib/agent-tools/tools/web.ts'

/** Why a search has no results. The types are those of the tool's output. */
type SearchError = { errorMessage: string; errorType: string; responseBody?: string; busy?: boolean }

/** A backend's answer. A backend can yield several: later results replace earlier ones, and an error is the last. */
export type SearchAnswer = { ok: true; results: WebSearchResults } | ({ ok: false } & SearchError)

export type SearchCall = { chatId: string; query: string; sessionId: string; signal: AbortSignal }
