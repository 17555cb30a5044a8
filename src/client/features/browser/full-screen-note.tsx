import { useEffect, useRef, useSyncExternalStore } from 'react'
import { useAppZoomStyle } from '../../kit/hooks/use-app-zoom-style.ts'
import { onGuestChanged, pooledGuests } from '../../common/pages/pool.ts'

const SHOWN_MS = 6000

/** Says over a page that fills the screen whose it is and how to leave it. Otherwise, the page could pass for the app or the system. */
export function FullScreenNote() {
  const site = useSyncExternalStore(onGuestChanged, siteInFullScreen)
  return site !== undefined && <Note key={site} site={site} />
}

function siteInFullScreen(): string | undefined {
  const page = Array.from(pooledGuests()).find(({ state }) => state?.isFullScreen)
  return page && (URL.parse(page.state?.address ?? '')?.host || 'This page')
}

function Note({ site }: { site: string }) {
  const note = useRef<HTMLParagraphElement>(null)
  useEffect(() => {
    // Only a popover that is shown after the page has filled the screen lies above it. The page says so a moment early.
    const show = () => {
      if (document.fullscreenElement) note.current?.showPopover()
      else frame = requestAnimationFrame(show)
    }
    let frame = requestAnimationFrame(show)
    const timer = setTimeout(() => note.current?.hidePopover(), SHOWN_MS)
    return () => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
    }
  }, [])
  return (
    <p
      className="pointer-events-none fixed inset-x-0 top-8 bottom-auto mx-auto w-fit max-w-[90%] rounded-xl border-0 bg-popover px-4 py-2.5 text-base wrap-anywhere text-popover-foreground shadow-lg"
      popover="manual"
      ref={note}
      role="status"
      style={useAppZoomStyle()}
    >
      {site} fills the screen. Press Esc to leave.
    </p>
  )
}
