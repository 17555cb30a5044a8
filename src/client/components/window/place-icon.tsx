import type { LucideIcon, LucideProps } from 'lucide-react'
import { PLACES } from './app-rail.tsx'
import type { Place } from './tab-model/places.ts'

/** A place's one mark: in the rail, on its tab, in the address field and on links to it. */
const PLACE_ICONS = Object.fromEntries(PLACES.map(({ icon, id }) => [id, icon])) as Readonly<Record<Place, LucideIcon>>

export function PlaceIcon({ place, ...props }: LucideProps & { place: Place }) {
  const Icon = PLACE_ICONS[place]
  return <Icon {...props} />
}
