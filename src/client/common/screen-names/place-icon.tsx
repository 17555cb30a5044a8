import type { LucideIcon, LucideProps } from 'lucide-react'
import { PLACES } from '../../window/rail/app-rail.tsx'
import type { Place } from './places.ts'

/** The icon of a place, used on the rail, on its tab, in the address field and in links. */
const PLACE_ICONS = Object.fromEntries(PLACES.map(({ icon, id }) => [id, icon])) as Readonly<Record<Place, LucideIcon>>

export function PlaceIcon({ place, ...props }: LucideProps & { place: Place }) {
  const Icon = PLACE_ICONS[place]
  return <Icon {...props} />
}
