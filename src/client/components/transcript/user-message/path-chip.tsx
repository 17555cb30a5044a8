import type { ReactNode } from 'react'
import { typedFileName } from '../../../lib/typed-path/paths-in-text.ts'
import { FileTypeIcon } from '../../file-visuals/file-type-icon.tsx'
import { SystemFolderIcon } from '../../icons/folder-glyph.tsx'
import { INLINE_CHIP_CLASS_NAME, INLINE_CHIP_ICON_CLASS_NAME, INLINE_CHIP_ICON_SLOT_CLASS_NAME } from '../../links/chip.tsx'
import { heldHead } from './message-words.ts'

/** The icon of a path as it is written; nobody looks at the disk. */
export function PathIcon({ className, path }: { className?: string; path: string }) {
  const name = typedFileName({ written: path })
  return name === undefined ? <SystemFolderIcon className={className} /> : <FileTypeIcon className={className} fileName={name} />
}

/** An icon with a path, which may break anywhere but right behind the icon. */
export function PathChipBody({ icon, text }: { icon: ReactNode; text: string }) {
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

export const PathChip = ({ path }: { path: string }) => (
  <span className={INLINE_CHIP_CLASS_NAME} data-slot="path-chip">
    <PathChipBody icon={<PathIcon className={INLINE_CHIP_ICON_CLASS_NAME} path={path} />} text={path} />
  </span>
)
