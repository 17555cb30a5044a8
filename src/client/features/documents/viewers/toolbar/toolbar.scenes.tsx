/*
 * Draws blank pages under the viewer toolbar, with real zooming and page counting but a made-up
 * search. The scrolling element feeds two hooks: one derives the zoom that fits the width, the
 * other the page being read. A zoom picked in the toolbar or in the menu below overrides the
 * fitted one until fitting is chosen again. The search only stores its words, and any words at all
 * give the same fixed result.
 */
import { useState } from 'react'
import { ZoomStepper } from '../../../settings/zoom-stepper.tsx'
import { Button } from '../../../../kit/ui/button.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../../../kit/ui/dropdown-menu.tsx'
import { ZoomRoot } from '../../../../common/base/zoom-root.tsx'
import { useFitWidth } from './use-fit-width.ts'
import { useVisiblePage } from './use-visible-page.ts'
import { ViewerFindControl, ViewerPageControl, ViewerRailToggle, ViewerToolbar, ViewerToolbarSpacer } from './viewer-toolbar.tsx'
import { ViewerZoomControl, ZoomLevelMenu } from '../../../../common/pictures/zoom-controls.tsx'

const PAGES = 12

/** A document with plain pages under the complete toolbar. */
export function Document() {
  // Held as state and not as a ref, so that attaching the element renders again and both hooks get
  // it. They do nothing while it is null.
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  const [isRailOpen, setRailOpen] = useState(false)
  // Undefined means that the zoom follows the width of the view.
  const [chosen, setChosen] = useState<number>()
  const [words, setWords] = useState('')
  // At a container width of 632, this gives (632 - 32) / 600 = 1, so the pages are drawn 600 wide.
  const fit = useFitWidth({ container: scroller, pageWidth: 600 })
  // The attribute counts from 0 and the result from 1, as the page control expects.
  const page = useVisiblePage({ pageIndexAttribute: 'data-page', scrollElement: scroller })
  const zoom = chosen ?? fit
  return (
    <ZoomRoot>
      <div className="absolute inset-0 flex flex-col bg-background" data-find-surface="">
        <ViewerToolbar>
          <ViewerRailToggle onToggle={() => setRailOpen(!isRailOpen)} open={isRailOpen} />
          <ViewerPageControl count={PAGES} page={page} />
          <ViewerToolbarSpacer />
          <ViewerZoomControl isFit={chosen === undefined} onFit={() => setChosen(undefined)} onZoomChange={setChosen} zoom={zoom} />
          <ViewerFindControl found={words && '2 of 14'} hasMatches={words !== ''} onStep={() => {}} onWords={setWords} words={words} />
        </ViewerToolbar>
        <div className="min-h-0 flex-1 overflow-auto bg-shell" ref={setScroller}>
          {Array.from({ length: PAGES }, (_, index) => (
            <div
              className="mx-auto my-4 bg-white shadow-sm"
              data-page={index}
              key={index}
              style={{ height: 800 * zoom, width: 600 * zoom }}
            />
          ))}
        </div>
        <div className="flex items-center gap-4 border-t border-border p-2">
          <ZoomStepper />
          <DropdownMenu>
            <DropdownMenuTrigger asChild>
              <Button size="sm">More</Button>
            </DropdownMenuTrigger>
            <DropdownMenuContent>
              <DropdownMenuItem>Print</DropdownMenuItem>
              <ZoomLevelMenu max={5} min={0.25} nested onSelect={setChosen} zoom={zoom} />
            </DropdownMenuContent>
          </DropdownMenu>
        </div>
      </div>
    </ZoomRoot>
  )
}
