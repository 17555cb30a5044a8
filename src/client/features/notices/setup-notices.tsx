import { Toaster } from '../../kit/ui/toast/index.ts'
import { useRefusingDiskNotice } from './refusing-disk-notice.tsx'
import { BELL_TOASTER } from './loud-notices.tsx'

/** What the person has to know even while there is no bell yet. */
export function SetupNotices() {
  useRefusingDiskNotice()
  return <Toaster corner="top-right" id={BELL_TOASTER} />
}
