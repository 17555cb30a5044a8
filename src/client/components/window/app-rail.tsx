/*
 * Draws a column of buttons from one table of places. It keeps no state: the caller says which
 * place is current and hears of each press, so the highlight moves only when a new `current` is
 * passed in.
 */
import { Blocks, Folder, Globe, MessageCircle, type LucideIcon } from 'lucide-react'
import { cn } from '../../lib/cn.ts'

export type PlaceId = 'chat' | 'files' | 'browser' | 'apps'
/**
 * The order here is the order down the rail. The type doesn't demand a row for each `PlaceId`, so
 * an id added above gets no button until it has a row.
 */
export const PLACES: { id: PlaceId; label: string; icon: LucideIcon }[] = [
  { id: 'chat', label: 'Chat', icon: MessageCircle },
  { id: 'files', label: 'Files', icon: Folder },
  { id: 'browser', label: 'Browser', icon: Globe },
  { id: 'apps', label: 'Apps', icon: Blocks },
]

/** The places of the app, down the window's left edge. */
export function AppRail({ current, onPlace }: { current: PlaceId; onPlace: (place: PlaceId) => void }) {
  return (
    <nav aria-label="Places" className="flex w-(--rail-width) flex-none flex-col items-center gap-1 pt-1.5 pb-2">
      {PLACES.map(({ id, label, icon: Icon }) => {
        // Only looks and `aria-current` hang on this; a press on the current place calls `onPlace`
        // too.
        const isHere = id === current
        return (
          <button
            key={id}
            type="button"
            aria-current={isHere ? 'page' : undefined}
            onClick={() => onPlace(id)}
            className={cn(
              'flex h-11.5 w-12 flex-col items-center justify-center gap-[3px] rounded-md text-2xs',
              isHere ? 'font-medium text-foreground' : 'text-muted-foreground hover:bg-accent',
            )}
          >
            <Icon size={20} className={isHere ? 'fill-current [fill-opacity:0.22]' : undefined} />
            {label}
          </button>
        )
      })}
    </nav>
  )
}
