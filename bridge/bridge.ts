// Runs in every window before its page is drawn.
import './first-colours.ts'
import { askSync } from '@tesselwick/desktop/page/ask-sync.ts'
import { boot } from '@tesselwick/desktop/page/boot.ts'
import { pathOfFile } from '@tesselwick/desktop/page/file-path.ts'
import { openPort } from '@tesselwick/desktop/page/port.ts'
import { createApi } from './create-api.ts'

const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
const isReload = navigation?.type === 'reload'

Object.assign(globalThis, { api: createApi({ boot, isReload, openPort, askSync, pathOfFile, keys: globalThis }) })
