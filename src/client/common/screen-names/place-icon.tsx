import { Blocks, Folder, Globe, MessageCircle, type LucideIcon, type LucideProps } from 'lucide-react'
import type { Place } from './places.ts'

export const PLACES: readonly { id: Place; label: string; icon: LucideIcon }[] = [
  { id: 'chat', label: 'Chat', icon: MessageCircle },
  { id: 'files', label: 'Files', icon: Folder },
  { id: 'browser', label: 'Browser', icon: Globe },
  { id: 'apps', label: 'Apps', icon: Blocks },
]

/** The icon of a place, used on the rail, on its tab, in the address field and in links. */
const PLACE_ICONS = Object.fromEntries(PLACES.map(({ icon, id }) => [id, icon])) as Readonly<Record<Place, LucideIcon>>

export function PlaceIcon({ place, ...props }: LucideProps & { place: Place }) {
  const Icon = PLACE_ICONS[place]
  return <Icon {...props} />
}
