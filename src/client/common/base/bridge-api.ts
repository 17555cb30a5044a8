import type { Api } from '../../../shared/bridge.ts'

/** The API that the main process gives every window of the app. A page outside of the app has none, and keeps everything in memory. */
export const { api } = globalThis as { api?: Api }
