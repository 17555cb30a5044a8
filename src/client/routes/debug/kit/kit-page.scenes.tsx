/*
 * Offers the kit in its light theme alone as a scene.
 */
import { KitPage } from './kit-page.tsx'

export const Light = () => <KitPage themes={['light']} />
