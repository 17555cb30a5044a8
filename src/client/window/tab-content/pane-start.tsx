import { useRouter } from '@tanstack/react-router'
import { Folder } from 'lucide-react'
import { BROWSER_HREF } from '../../../shared/screen-routes.ts'
import { Button } from '../../kit/ui/button.tsx'
import { useFilesStartHref } from '../../common/tabs/app-tabs/files-start.ts'
import { focusPaneHome } from '../../kit/keyboard-focus/screen-home.ts'

/** The content of a new tab beside a chat. */
export function PaneStart() {
  const { history } = useRouter()
  const filesStart = useFilesStartHref()
  const goTo = (href: string, pressed: Element) => {
    history.push(href)
    focusPaneHome(pressed.closest('[data-file-pane]'))
  }
  return (
    <div className="grid size-full place-items-center p-6">
      <div className="grid justify-items-center gap-3 text-center text-muted-foreground">
        <div className="grid size-11 place-items-center rounded-xl bg-card inset-ring inset-ring-border shadow-md-soft">
          <Folder size={20} />
        </div>
        <p className="text-base text-pretty">You can open files, folders and web pages next to your chat.</p>
        <div className="flex gap-2">
          <Button onClick={({ currentTarget }) => goTo(filesStart, currentTarget)} size="sm" type="button" variant="outline">
            Open Files
          </Button>
          <Button onClick={({ currentTarget }) => goTo(BROWSER_HREF, currentTarget)} size="sm" type="button" variant="outline">
            Open Browser
          </Button>
        </div>
      </div>
    </div>
  )
}
