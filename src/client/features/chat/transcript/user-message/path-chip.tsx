import type { ReactNode } from 'react'
import { typedFileName } from '../../../../common/files/typed-path/paths-in-text.ts'
import { FileTypeIcon } from '../../../../common/file-visuals/file-type-icon.tsx'
import { SystemFolderIcon } from '../../../../kit/icons/folder-glyph.tsx'
import { ChipButton, INLINE_CHIP_ICON_CLASS_NAME, INLINE_CHIP_ICON_SLOT_CLASS_NAME } from '../../../../common/links/chip.tsx'
import { useOpenGestures } from '../../../../kit/tools/open-gestures.ts'
import { heldHead } from './message-words.ts'

/** The icon for a path, chosen by its text alone, without looking at the disk. */
export function PathIcon({ className, path }: { className?: string; path: string }) {
  const name = typedFileName({ written: path })
  return name === undefined ? <SystemFolderIcon className={className} /> : <FileTypeIcon className={className} fileName={name} />
}

/** An icon with a path. The path may wrap anywhere except right after the icon. */
function PathChipBody({ icon, text }: { icon: ReactNode; text: string }) {
  const head = heldHead(text)
  return (
    <>
      <span className="whitespace-nowrap">
        <span className={INLINE_CHIP_ICON_SLOT_CLASS_NAME}>{icon}</span>
        {head}
      </span>
      <span className="wrap-anywhere">{text.slice(head.length)}</span>
    </>
  )
}

/** A path in the person's message. Clicking it opens the file or folder. */
export function PathChip({ path, text }: { path: string; text: string }) {
  const { onClick, ...gestures } = useOpenGestures({ kind: 'path', path })
  return (
    <ChipButton {...gestures} data-slot="path-chip" onActivate={onClick}>
      <PathChipBody icon={<PathIcon className={INLINE_CHIP_ICON_CLASS_NAME} path={path} />} text={text} />
    </ChipButton>
  )
}
