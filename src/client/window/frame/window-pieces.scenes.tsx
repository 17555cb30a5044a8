/*
 * Builds a window frame at a zoom of 1.25 with the real rail and bar, for the browser tests.
 * Navigation and clicks on places go through `say` into a list of words, which is printed in
 * `output` followed by the settings modal's state. The user comes from local state, which a test
 * sets through a global function.
 */
import { useAtomValue } from 'jotai'
import { LucideProvider } from 'lucide-react'
import { useState, type CSSProperties } from 'react'
import { settingsModalAtom } from '../../common/modals/settings-modal.ts'
import { LiveUserContext, type LiveUser } from '../../common/base/use-live-user.ts'
import { ICON_CONTEXT_VALUE } from '../../kit/tools/icon-context.ts'
import { leaveOutSecondClicks } from '../../kit/tools/leave-out-second-clicks.ts'
import { watchOpenOverlays } from '../../kit/tools/watch-open-overlays.ts'
import { NavControls } from '../../kit/ui/nav-controls.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../kit/ui/dropdown-menu.tsx'
import { TooltipProvider } from '../../kit/ui/tooltip.tsx'
import { PLACES } from '../../common/screen-names/place-icon.tsx'
import { AppRail } from '../rail/app-rail.tsx'
import { BarRow } from '../../common/base/bar-row.tsx'
import { RailUser } from '../rail/rail-user.tsx'
import { WindowFrame } from './window-frame.tsx'

// Both calls act on the page rather than on a component, so they run once, when the module loads.
// The tests of dragging with an open menu and of double clicks depend on them.
watchOpenOverlays()
leaveOutSecondClicks()

export function Frame() {
  // Undefined until a test signs somebody in, which lets the rail be drawn first without a known
  // person.
  const [user, setUser] = useState<LiveUser>()
  const [said, setSaid] = useState<string[]>([])
  // Printed as JSON once the settings are open. Before that, the empty value is filtered out and
  // leaves no trace in the output.
  const settings = useAtomValue(settingsModalAtom)
  // Lets a test change the user from outside React. Assigning it again on each render does no
  // harm, because React keeps the setter the same.
  Object.assign(window, { signIn: setUser })
  // Appends through an updater function, so several calls before the next render all keep their
  // words.
  const say = (words: string) => setSaid((before) => [...before, words])
  // The height is divided by the zoom so that the frame fills the window exactly: 800 pixels
  // become 640, which the zoom enlarges to 800 again. The list box and the dialog have roles that
  // open overlays also use, but they are always there and must not count as one.
  return (
    <LucideProvider {...ICON_CONTEXT_VALUE}>
      <TooltipProvider>
        <LiveUserContext value={{ data: user, refetch() {} }}>
          <div style={{ '--app-zoom': 1.25, zoom: 1.25, height: 'calc(100vh / 1.25)' } as CSSProperties}>
            <WindowFrame
              bar={
                <BarRow
                  tabs={
                    <DropdownMenu>
                      <DropdownMenuTrigger>Tabs</DropdownMenuTrigger>
                      <DropdownMenuContent>
                        <DropdownMenuItem>One</DropdownMenuItem>
                      </DropdownMenuContent>
                    </DropdownMenu>
                  }
                />
              }
              column={<p className="w-74 p-2">Inbox</p>}
              content={
                <>
                  <NavControls steps={{ canGoBack: true, canGoForward: false, go: say }} />
                  <output>{[...said, settings && JSON.stringify(settings)].filter(Boolean).join(' ')}</output>
                  <div aria-label="Pictures" role="listbox" />
                </>
              }
              rail={
                <AppRail
                  current="files"
                  places={PLACES}
                  foot={<RailUser />}
                  news={['apps']}
                  onPlace={(place, { newTab }) => say(newTab ? `${place}+` : place)}
                >
                  <span>P</span>
                </AppRail>
              }
            />
            <section aria-label="Chat" data-compose-window="chat" role="dialog" />
          </div>
        </LiveUserContext>
      </TooltipProvider>
    </LucideProvider>
  )
}
