import type { ContextPartMaker } from '../contracts.ts'
import { taskBrowser } from '../tasks/neighbours.ts'

/** The chat's browser tabs, and those that the app closed since the session last heard of them. It goes with every message. */
export const createBrowserStatusPart: ContextPartMaker = (turn) => taskBrowser()?.createBrowserStatusPart?.(turn) ?? []
