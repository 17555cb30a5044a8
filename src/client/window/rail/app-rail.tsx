import type { MouseEvent, ReactNode } from 'react'
import { commandKeyHeld } from '../../../shared/os-conventions.ts'
import { cn } from '../../kit/tools/cn.ts'
import { swallowSecondClick } from '../../kit/tools/leave-out-second-clicks.ts'
import { PLACES } from '../../common/screen-names/place-icon.tsx'
import type { Place } from '../../common/screen-names/places.ts'

const MIDDLE_BUTTON = 1

type AppRailProps = {
  /** The place that the window shows, or undefined if its screen belongs to none. */
  current?: Place
  onPlace?: (place: Place, asked: { newTab: boolean }) => void
  places?: typeof PLACES
  /** Places that get a dot because they have news. */
  news?: readonly Place[]
  /** Drawn below the places. */
  children?: ReactNode
  foot?: ReactNode
}

/** The app's places, along the left edge of the window. */
export const AppRail = ({ children, current, foot, news = [], onPlace, places = PLACES }: AppRailProps) => (
  <nav aria-label="Places" className="flex w-(--rail-width) flex-none flex-col items-center pb-2">
    {/* If there isn't enough space for all places, they scroll and the foot stays visible. */}
    <div className="flex min-h-0 w-full flex-col items-center gap-1 overflow-y-auto pt-1.5 pb-1 [scrollbar-width:none]">
      {places.map(({ icon: Icon, id, label }) => {
        const isHere = id === current
        const go = (event: MouseEvent) => {
          // A double click would go on from where the person was in the place to its start.
          swallowSecondClick()
          onPlace?.(id, { newTab: event.button === MIDDLE_BUTTON || commandKeyHeld(event) })
        }
        return (
          <button
            aria-current={isHere ? 'page' : undefined}
            className={cn(
              'relative flex h-11.5 w-12 flex-none flex-col items-center justify-center gap-[3px] rounded-md text-2xs',
              isHere ? 'font-medium text-foreground' : 'text-muted-foreground hover:bg-accent',
            )}
            key={id}
            onAuxClick={(event) => event.button === MIDDLE_BUTTON && go(event)}
            onClick={go}
            type="button"
          >
            <Icon className={isHere ? 'fill-current [fill-opacity:0.22]' : undefined} size={20} />
            {label}
            {news.includes(id) && (
              <span aria-label="Needs a look" className="absolute top-1.5 right-2 size-[7px] rounded-full bg-warning" role="img" />
            )}
          </button>
        )
      })}
      {children && (
        <div className="mt-1.5 flex empty:hidden w-full flex-col items-center gap-2 before:mb-1 before:h-px before:w-6 before:bg-border">
          {children}
        </div>
      )}
    </div>
    {foot && <div className="mt-auto flex flex-none flex-col items-center gap-1">{foot}</div>}
  </nav>
)
