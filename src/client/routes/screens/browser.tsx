import { late } from '../../components/late.tsx'
import { PlaceIcon } from '../../components/window/place-icon.tsx'
import type { WindowScreen } from './window-screen.ts'

const icon = () => <PlaceIcon place="browser" />

const BrowserStart = late(async () => (await import('../../components/window/browser/panel/browser-start.tsx')).BrowserStart)

export const browser: WindowScreen<unknown> = { place: 'browser', icon, title: () => 'Browser', Screen: BrowserStart }
/** The strip names a site by its page. */
export const site: WindowScreen<unknown> = { place: 'browser', icon, title: () => 'Page' }
