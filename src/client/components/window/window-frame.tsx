import { useState } from 'react'
import { AppRail, PLACES, type PlaceId } from './app-rail.tsx'
import { WindowBar } from './window-bar.tsx'

/** What an empty place says will be in it. */
const EMPTY: Record<PlaceId, string> = {
  chat: 'Your chats will be here.',
  files: 'Your files will be here.',
  browser: 'The pages you open will be here.',
  apps: 'The apps you connect will be here.',
}

/** The window's parts: the bar and the rail on the quiet ground, the lit sheet beside them. */
export function WindowFrame() {
  const [current, setCurrent] = useState<PlaceId>('chat')
  const place = PLACES.find(({ id }) => id === current) ?? PLACES[0]
  return (
    <div className="grid h-screen grid-rows-[auto_minmax(0,1fr)] overflow-hidden bg-shell text-sm text-foreground select-none">
      <WindowBar
        tabs={
          <div className="flex h-7 w-fit max-w-[190px] items-center gap-[7px] rounded-sm bg-background px-2.5 text-foreground shadow-xs-soft">
            <place.icon size={14} />
            <span className="truncate">{place.label}</span>
          </div>
        }
      />
      <div className="flex min-h-0">
        <AppRail current={current} onPlace={setCurrent} />
        <main className="grid min-w-0 flex-1 place-items-center border-t border-l border-border bg-background">
          <div className="grid justify-items-center gap-3 text-center text-muted-foreground">
            <div className="grid size-11 place-items-center rounded-xl bg-card inset-ring inset-ring-border shadow-md-soft">
              <place.icon size={20} />
            </div>
            <p className="text-base">{EMPTY[current]}</p>
          </div>
        </main>
      </div>
    </div>
  )
}
