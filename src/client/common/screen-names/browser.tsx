import { late } from '../../kit/ui/late.tsx'
import { PlaceIcon } from './place-icon.tsx'
import type { WindowScreen } from './window-screen.ts'

const icon = () => <PlaceIcon place="browser" />

const WebRoute = late(async () => (await import('../../features/browser/start-page/web-route.tsx')).WebRoute)

export const browser: WindowScreen<unknown> = { place: 'browser', icon, title: () => 'Browser', Screen: WebRoute }
/** In the strip, a site's tab shows the title of its page. */
export const site: WindowScreen<unknown> = { place: 'browser', icon, title: () => 'Page' }
