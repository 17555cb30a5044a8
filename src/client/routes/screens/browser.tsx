import { late } from '../../components/late.tsx'
import { PlaceIcon } from '../../components/window/place-icon.tsx'
import type { WindowScreen } from './window-screen.ts'

const icon = () => <PlaceIcon place="browser" />

const WebRoute = late(async () => (await import('../../components/window/browser/start-page/web-route.tsx')).WebRoute)

export const browser: WindowScreen<unknown> = { place: 'browser', icon, title: () => 'Browser', Screen: WebRoute }
/** The strip names a site by its page. */
export const site: WindowScreen<unknown> = { place: 'browser', icon, title: () => 'Page' }
