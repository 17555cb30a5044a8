/*
 * Draws all sections of the kit once for each theme, within the providers that the pieces rely on.
 * The zoom chosen in the bar is the only state of the page: it scales the main element and is
 * passed on through a context to what is drawn elsewhere. Each theme's half also provides a
 * container of its own for what floats.
 */
import { LucideProvider } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { Button } from '../../../components/ui/button.tsx'
import { ButtonGroup } from '../../../components/ui/button-group.tsx'
import { TooltipProvider } from '../../../components/ui/tooltip.tsx'
import { Toaster } from '../../../components/ui/toast/index.ts'
import { AppZoomContext } from '../../../hooks/use-app-zoom-style.ts'
import { PortalContainerContext } from '../../../hooks/use-portal-container.ts'
import { ICON_CONTEXT_VALUE } from '../../../lib/icon-context.ts'
import { Buttons, FieldsAndChoices, TextAndSurfaces } from './controls.tsx'
import { Dialogs, Layout } from './dialogs.tsx'
import { Floating, Lists, Waiting } from './surfaces.tsx'
import { CardsInText, Words } from './words.tsx'

/**
 * A start zoom that isn't among these still applies, but no button is shown as pressed.
 */
const ZOOMS = [1, 1.25, 1.5, 2]

/** Every piece of the kit by size and state, in both themes, at the window's zooms. */
export function KitPage({ startZoom = 1, themes = ['light', 'dark'] }: { startZoom?: number; themes?: ('light' | 'dark')[] }) {
  // `startZoom` counts only for the first drawing; after that the buttons decide.
  const [zoom, setZoom] = useState(startZoom)
  // The main element's size is divided by the zoom that then enlarges it. At 1.5 it is laid out at
  // two thirds of the window's width and height, and so fills the window exactly.
  return (
    <LucideProvider {...ICON_CONTEXT_VALUE}>
      <TooltipProvider>
        <AppZoomContext value={zoom}>
          <main
            className="relative h-screen overflow-auto"
            style={{ zoom, width: `calc(100vw / ${zoom})`, height: `calc(100vh / ${zoom})` }}
          >
            <nav className="flex h-10 items-center gap-2 bg-shell px-9">
              <h1 className="mr-auto font-semibold">The kit</h1>
              <ButtonGroup aria-label="Zoom">
                {ZOOMS.map((factor) => (
                  <Button aria-pressed={factor === zoom} key={factor} onClick={() => setZoom(factor)} size="xs" variant="outline">
                    {factor * 100} %
                  </Button>
                ))}
              </ButtonGroup>
            </nav>
            {themes.map((theme) => (
              <Themed key={theme} theme={theme}>
                <TextAndSurfaces />
                <Buttons />
                <FieldsAndChoices />
                <Waiting />
                <Floating />
                <Lists />
                <Dialogs />
                <Layout />
                <Words />
                <CardsInText />
              </Themed>
            ))}
          </main>
          <Toaster />
        </AppZoomContext>
      </TooltipProvider>
    </LucideProvider>
  )
}

/** What floats over a theme's half is drawn in that theme too, outside the zoomed root as in the app. */
function Themed({ children, theme }: { children: ReactNode; theme: 'light' | 'dark' }) {
  // Kept as state rather than in a ref: the element exists only after the first drawing, and
  // setting it draws again, so that the context passes on the element instead of null.
  const [floor, setFloor] = useState<HTMLElement | null>(null)
  // The container hangs from the body and inherits nothing from the half, so it bears the theme's
  // class itself.
  return (
    <div className={theme}>
      <PortalContainerContext value={floor}>
        <div className="columns-[22rem] gap-x-11 bg-background px-9 pt-7 text-foreground">{children}</div>
      </PortalContainerContext>
      {createPortal(<div className={theme} ref={setFloor} />, document.body)}
    </div>
  )
}
