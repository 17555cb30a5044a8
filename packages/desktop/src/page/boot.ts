import type { BootValues } from '../types/windows.ts'
import { askMain } from './ask-sync.ts'
import { link } from './live-link.ts'

/** The values that the main process gave this window, available before the page's first script runs. */
export const boot: BootValues = link.bootValues ?? (askMain('boot', '') as BootValues)
