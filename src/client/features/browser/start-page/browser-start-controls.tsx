import { useRowSite } from '../../../common/tabs/row-slots.ts'

/** Makes the address field above the caller's screen open pages with `onOpenPage`. */
export function BrowserStartControls({ onOpenPage }: { onOpenPage: (url: string) => void }) {
  useRowSite(onOpenPage)
  return null
}
