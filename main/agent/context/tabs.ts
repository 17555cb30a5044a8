import type { ContextPartMaker } from '../contracts.ts'
import { taskBrowser } from '../tasks/services.ts'

/** Lists the chat's browser tabs, and those that the app closed since the session was last told. Stored with every message. */
export const createBrowserStatusPart: ContextPartMaker = (turn) => taskBrowser()?.createBrowserStatusPart?.(turn) ?? []
