import { utils } from './utils.ts'

/** Everything a window can ask of the main process, by namespace. */
export const router = { utils }
export type Router = typeof router
