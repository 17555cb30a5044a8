import { Check } from 'lucide-react'
import { AnimatePresence, motion } from 'motion/react'
import { Button } from '../../../../kit/ui/button.tsx'
import type { UpdatedNoteState } from './use-updated-note.ts'

/** Floats over the top of a view. The view must be a positioned element. */
export const UpdatedNote = ({ ago, shown, turn }: UpdatedNoteState) => (
  <div className="pointer-events-none absolute inset-x-0 top-3 z-10 flex justify-center">
    <AnimatePresence initial={false}>
      {shown && (
        <motion.div
          animate={{ opacity: 1, y: 0, transition: { type: 'spring', stiffness: 320, damping: 22 } }}
          className="flex items-center gap-1.5 rounded-full bg-popover px-3 py-1 text-sm shadow-md-soft inset-ring inset-ring-border"
          exit={{ opacity: 0, y: -48, transition: { duration: 0.3, ease: 'easeIn' } }}
          initial={{ opacity: 0, y: -48 }}
          role="status"
        >
          <motion.span
            animate={{ scale: 1 }}
            initial={{ scale: 0.4 }}
            key={turn}
            transition={{ type: 'spring', stiffness: 420, damping: 14 }}
          >
            <Check className="size-4 text-success-ink" />
          </motion.span>
          Updated{ago ? ` ${ago}` : ''}
        </motion.div>
      )}
    </AnimatePresence>
  </div>
)

/** In place of the note, for a view that would lose what the person entered if it showed the new version at once. */
export const UpdatedOffer = ({ onReload }: { onReload: () => void }) => (
  <div className="pointer-events-none absolute inset-x-0 top-3 z-10 flex justify-center">
    <div
      className="pointer-events-auto flex items-center gap-1 rounded-full bg-popover py-1 pr-1 pl-3 text-sm shadow-md-soft inset-ring inset-ring-border"
      role="status"
    >
      Updated ·
      <Button className="rounded-full" onClick={onReload} size="sm" variant="ghost">
        Reload
      </Button>
    </div>
  </div>
)
