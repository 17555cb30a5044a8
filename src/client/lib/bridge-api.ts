import type { Api } from '../../shared/bridge.ts'

/** What the main process gives every window of the app. A page outside of it has none and runs on memory alone. */
export const { api } = globalThis as { api?: Api }
