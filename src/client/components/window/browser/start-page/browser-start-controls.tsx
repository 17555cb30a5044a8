import { useRowSite } from '../../row-slots.ts'

/** Has the address field over the caller's screen open pages by `onOpenPage`. */
export function BrowserStartControls({ onOpenPage }: { onOpenPage: (url: string) => void }) {
  useRowSite(onOpenPage)
  return null
}
