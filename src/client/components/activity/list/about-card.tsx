import { Info } from 'lucide-react'
import { openSettings } from '../../../atoms/settings-modal.ts'
import { Button } from '../../ui/button.tsx'

/** Says who can see what is listed below it. */
export const AboutCard = ({ canChatsRead }: { canChatsRead: boolean }) => (
  <div className="flex items-center gap-2.5 rounded-xl bg-muted py-2.5 pr-2.5 pl-3 text-soft-foreground">
    <Info className="shrink-0 text-muted-foreground" size={16} />
    <p className="min-w-0 flex-1 text-pretty">
      Only you can see this history, and it stays on this computer.{' '}
      {canChatsRead ? 'Chats use it to tell which file or page you’re talking about.' : 'Chats can’t look at it right now.'}
    </p>
    <Button
      className="h-6 px-2"
      onClick={() => openSettings({ kind: 'row', mark: 'share-actions', tab: 'General' })}
      size="sm"
      type="button"
      variant="outline"
    >
      Settings
    </Button>
  </div>
)
