import { PlaceIcon } from '../../components/window/place-icon.tsx'
import type { WindowScreen } from './window-screen.ts'

const icon = () => <PlaceIcon place="browser" />

export const browser: WindowScreen<unknown> = { place: 'browser', part: 'browser', icon, title: () => 'Browser' }
/** The strip names a site by its page. */
export const site: WindowScreen<unknown> = { place: 'browser', icon, title: () => 'Page' }
