import { PlaceIcon } from './place-icon.tsx'
import type { WindowScreen } from './window-screen.ts'

const icon = () => <PlaceIcon place="browser" />

export const browser: WindowScreen<unknown> = { place: 'browser', icon, title: () => 'Browser' }
/** In the strip, a site's tab shows the title of its page. */
export const site: WindowScreen<unknown> = { place: 'browser', icon, title: () => 'Page' }
