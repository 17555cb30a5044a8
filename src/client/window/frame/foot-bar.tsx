/*
 * Draws something minimised as a bar with one button to open it and one to close it, and tells the
 * page's styles how much height such bars take.
 */
import { X } from 'lucide-react'
import { useLayoutEffect, type ReactNode } from 'react'

/**
 * Bars are positioned absolutely, so the `right` values of two neighbours must differ by at least
 * this much.
 */
export const FOOT_BAR_WIDTH = 224
const FOOT_BAR_HEIGHT = 36

/** Moves reply boxes up while there are bars at the bottom of the window. */
export function useRoomForFootBars(hasBars: boolean): void {
  // A layout effect runs before the browser paints, so reply boxes don't jump a frame later. The
  // property belongs to the whole document, so any caller's cleanup removes it for all.
  useLayoutEffect(() => {
    if (!hasBars) return undefined
    const { style } = document.documentElement
    style.setProperty('--foot-bars', `${FOOT_BAR_HEIGHT}px`)
    return () => void style.removeProperty('--foot-bars')
  }, [hasBars])
}

/**
 * In pixels, as React adds the unit to a plain number.
 */
export type FootBarPlacement = { right: number }
type FootBarProps = {
  closeLabel: string
  icon: ReactNode
  label: string
  onClose: () => void
  onOpen: () => void
  placement: FootBarPlacement
}

/** Something minimised, as a bar at the bottom of the window. */
export const FootBar = ({ closeLabel, icon, label, onClose, onOpen, placement }: FootBarProps) => (
  <div
    className="pointer-events-auto absolute bottom-0 flex items-center rounded-t-lg bg-card text-foreground shadow-float-md select-none"
    style={{ ...placement, height: FOOT_BAR_HEIGHT, width: FOOT_BAR_WIDTH }}
  >
    <button className="flex h-full min-w-0 flex-1 items-center gap-2 rounded-tl-lg pl-3 text-left text-sm" onClick={onOpen} type="button">
      {icon}
      <span className="truncate" dir="auto">
        {label}
      </span>
    </button>
    <button
      aria-label={closeLabel}
      className="grid size-9 shrink-0 place-items-center rounded-tr-lg text-muted-foreground hover:text-foreground"
      onClick={onClose}
      type="button"
    >
      <X size={14} />
    </button>
  </div>
)
