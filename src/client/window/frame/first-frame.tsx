import { LucideProvider, Menu, PanelLeft } from 'lucide-react'
import type { CSSProperties } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { ICON_CONTEXT_VALUE } from '../../kit/tools/icon-context.ts'
import { AppRail } from '../rail/app-rail.tsx'
import { BarRow } from '../../common/base/bar-row.tsx'
import { WindowFrame } from './window-frame.tsx'

/** The same styles as the zoom root, with the zoom that the window's bridge has found. */
const ZOOMED = {
  '--app-zoom': 'var(--first-zoom)',
  zoom: 'var(--app-zoom)',
  width: 'calc(100vw / var(--app-zoom))',
  height: 'calc(100vh / var(--app-zoom))',
} as CSSProperties

/**
 * What an app window shows until its interface has loaded: the same frame, without any content. The build writes it into the page, so it
 * can't use anything that needs a browser.
 */
export const firstFrame = renderToStaticMarkup(
  <LucideProvider {...ICON_CONTEXT_VALUE}>
    <div aria-hidden className="hidden overflow-hidden in-data-first-frame:block" id="first-frame" inert style={ZOOMED}>
      <WindowFrame
        bar={
          <BarRow
            leading={
              <span className="grid size-7 place-items-center">
                <PanelLeft />
              </span>
            }
            menu={
              <span className="grid size-7 place-items-center in-data-[first-frame=darwin]:invisible">
                <Menu />
              </span>
            }
          />
        }
        column={<div className="flex-none" style={{ width: 'var(--first-inbox)' }} />}
        rail={<AppRail />}
      />
    </div>
  </LucideProvider>,
)
