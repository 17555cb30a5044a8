import { Folder, X } from 'lucide-react'
import { AnimatePresence, motion, useIsPresent } from 'motion/react'
import type { ReactNode } from 'react'
import { getComputerFileUrl } from '../../../../../shared/app-files.ts'
import { useReducedMotion } from '../../../../kit/hooks/use-reduced-motion.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { BLOCK_OPEN } from '../../../../kit/tools/motion.ts'
import { FOLDER_GIVES } from '../../../../common/files/folder-gives.ts'
import { folderLabel } from '../../../../../shared/host-path.ts'
import { pathOf, type AttachedItem } from '../../../../common/attachments/attached-item.ts'
import { PictureMark } from './picture-mark.tsx'
import { isPictureName } from './file-tint.ts'
import { PathTooltip } from '../../../../common/files/trail/path-tooltip.tsx'

type AttachmentRowProps = {
  items: readonly AttachedItem[]
  /** Returns the function that opens an item, if it can be opened. */
  onOpen: (item: AttachedItem) => (() => void) | undefined
  onRemove: (item: AttachedItem) => void
}

/** A message's attachments, above its words. */
export const AttachmentRow = ({ items, onOpen, onRemove }: AttachmentRowProps) => (
  <AnimatePresence initial={false}>
    {items.length > 0 && (
      <AttachmentsScroller key="attachments">
        {items.map((item) => (
          <AttachmentChip item={item} key={item.id} onOpen={onOpen(item)} onRemove={() => onRemove(item)} />
        ))}
        {items.some(({ type }) => type === 'folder') && (
          <p className="basis-full text-xs text-muted-foreground" data-slot="folder-gives">
            Tesselwick can {FOLDER_GIVES}.
          </p>
        )}
      </AttachmentsScroller>
    )}
  </AnimatePresence>
)

/** Scrolls once there are more than four lines of chips. */
function AttachmentsScroller({ children }: { children: ReactNode }) {
  // The chips can still be clicked while the row animates out, and a second click would remove something again.
  const isPresent = useIsPresent()
  const isStill = useReducedMotion()
  return (
    <motion.div
      animate={{ height: 'auto', opacity: 1 }}
      className="-mx-0.75 -mt-0.75 overflow-hidden"
      exit={{ height: 0, opacity: 0 }}
      inert={!isPresent}
      initial={{ height: 0, opacity: 0 }}
      transition={{ ...BLOCK_OPEN, duration: isStill ? 0 : 0.15 }}
    >
      <div className="scroll-fade chip-rows flex flex-wrap gap-1.5 px-0.75 pt-0.75 pb-2" data-slot="composer-attachments">
        {children}
      </div>
    </motion.div>
  )
}

type AttachmentChipProps = { item: AttachedItem; onOpen?: () => void; onRemove: () => void }

function AttachmentChip({ item, onOpen, onRemove }: AttachmentChipProps) {
  const name = item.type === 'folder' ? folderLabel(item.path) : item.name
  const label = (
    <>
      <AttachmentMark item={item} />
      <span className="truncate">
        {name}
        {item.notTaken && ':'}
      </span>
      {item.notTaken && <span className="shrink-0 pr-1">{item.notTaken}</span>}
    </>
  )
  const labelClass = 'flex min-w-0 items-center gap-1.75 rounded-md pl-2'
  return (
    <span
      className={cn(
        'inline-flex h-7 items-stretch rounded-md text-sm inset-ring inset-ring-border select-none',
        item.notTaken ? 'max-w-full bg-warning-soft text-warning-ink' : 'max-w-60 bg-card',
      )}
    >
      <PathTooltip path={pathOf(item) ?? name}>
        {onOpen ? (
          <button className={labelClass} onClick={onOpen} type="button">
            {label}
          </button>
        ) : (
          <span className={labelClass}>{label}</span>
        )}
      </PathTooltip>
      <button
        aria-label={`Remove ${name}`}
        className="grid w-6.5 shrink-0 place-items-center rounded-md text-muted-foreground hover:text-foreground"
        onClick={onRemove}
        type="button"
      >
        <X size={12} strokeWidth={2} />
      </button>
    </span>
  )
}

function AttachmentMark({ item }: { item: AttachedItem }) {
  if (item.type === 'folder') return <Folder className="shrink-0 text-muted-foreground" />
  // Only the path is known for a file restored from a draft.
  const isBack = 'path' in item && item.size === undefined
  const picture = isBack && isPictureName(item.name) ? getComputerFileUrl({ hostPath: item.path }) : item.url
  return <PictureMark filename={item.name} picture={picture} />
}
