/*
 * Draws an icon over one sentence in the middle of the space it is given. Both are looked up by
 * the same place: the icon in the rail's list, the sentence in a record here.
 */
import { PLACES } from '../components/window/app-rail.tsx'
import type { Place } from '../components/window/tab-model/places.ts'

/**
 * Typed by Place, so a new place does not compile until it has a sentence.
 */
const WORDS: Record<Place, string> = {
  chat: 'Your chats will be here.',
  files: 'Your files will be here.',
  browser: 'The pages you open will be here.',
  apps: 'The apps you connect will be here.',
}

/** An empty place says what will be in it. */
export function EmptyScreen({ place }: { place: Place }) {
  // The assertion holds only while PLACES has an entry for the place; without one, reading `icon`
  // throws during render.
  const Icon = PLACES.find(({ id }) => id === place)!.icon
  return (
    <div className="grid size-full place-items-center">
      <div className="grid justify-items-center gap-3 text-center text-muted-foreground">
        <div className="grid size-11 place-items-center rounded-xl bg-card inset-ring inset-ring-border shadow-md-soft">
          <Icon size={20} />
        </div>
        <p className="text-base">{WORDS[place]}</p>
      </div>
    </div>
  )
}
