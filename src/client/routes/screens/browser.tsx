import { late } from '../../components/late.tsx'
import { PlaceIcon } from '../../components/window/place-icon.tsx'
import type { WindowScreen } from './window-screen.ts'

const icon = () => <PlaceIcon place="browser" />

const WebRoute = late(async () => (await import('../../components/window/browser/start-page/web-route.tsx')).WebRoute)

export const browser: WindowScreen<unknown> = { place: 'browser', icon, title: () => 'Browser', Screen: WebRoute }
/** In the strip, a site's tab shows the title of its page. */
export const site: WindowScreen<unknown> = { place: 'browser', icon, title: () => 'Page' }
