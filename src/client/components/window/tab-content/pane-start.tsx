import { useRouter } from '@tanstack/react-router'
import { Folder } from 'lucide-react'
import { Button } from '../../ui/button.tsx'
import { useFilesStartHref } from '../app-tabs/files-start.ts'

/** A new tab beside a chat. */
export function PaneStart() {
  const { history } = useRouter()
  const filesStart = useFilesStartHref()
  return (
    <div className="grid size-full place-items-center p-6">
      <div className="grid justify-items-center gap-3 text-center text-muted-foreground">
        <div className="grid size-11 place-items-center rounded-xl bg-card inset-ring inset-ring-border shadow-md-soft">
          <Folder size={20} />
        </div>
        <p className="text-base text-pretty">Files and folders can stand beside your chat.</p>
        <Button onClick={() => history.push(filesStart)} size="sm" type="button">
          Open Files
        </Button>
      </div>
    </div>
  )
}
