import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'
import { Dialog, DialogContent, DialogTitle, DialogTrigger } from '../../../kit/ui/dialog.tsx'
import { TooltipProvider } from '../../../kit/ui/tooltip.tsx'

serveInPage({})
const { ShortcutGuideModal } = await import('./shortcut-guide-modal.tsx')

export const OverAField = () => (
  <TooltipProvider>
    <div className="h-screen bg-background p-4 text-sm text-foreground">
      <input aria-label="Words" />
      <button type="button">Rest here</button>
      <Dialog>
        <DialogTrigger>Ask</DialogTrigger>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Sure?</DialogTitle>
          <button type="button">Yes</button>
        </DialogContent>
      </Dialog>
      <ShortcutGuideModal />
    </div>
  </TooltipProvider>
)
