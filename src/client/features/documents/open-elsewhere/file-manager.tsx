/*
 * Draws the menu entry that reveals a file in the system's file manager, and the icons that go
 * with it. Both the footer and the exported icon branch on useOpenInFiles, in opposite ways:
 * without it the footer disappears, while the icon falls back to that of the system's file
 * manager. The footer passes its props on unchanged to the item, which needs only the file's path
 * for the click.
 */
import { Folder, FolderOpen } from 'lucide-react'
import { useFileManagerApp } from '../../../common/files/open/file-open-target.ts'
import type { OpenableFile } from '../../../common/files/open/open-outside.ts'
import { IconWithFallback } from '../../../common/files/open/open-target-icon.tsx'
import { isMacOS, osConventions } from '../../../../shared/os-conventions.ts'
import { showInFileManager, useOpenInFiles } from '../../../common/files/trail/show-in-folder.ts'
import type { MenuComponents } from '../../../kit/ui/menu-components.ts'

type FileManagerProps = { file: OpenableFile; menuComponents: MenuComponents }

/** Shows the file in the file manager, below the programs that can open it. In windows without Files, other items do that. */
export function FileManagerFooter(props: FileManagerProps) {
  const { Separator } = props.menuComponents
  if (!useOpenInFiles()) return null
  // The list above may shrink and scroll in a flex column, but flex-none keeps this block at its
  // full height.
  return (
    <div className="flex-none px-1 pb-1" role="presentation">
      <Separator />
      <FileManagerItem {...props} />
    </div>
  )
}

const FileManagerItem = ({ file, menuComponents: { Item } }: FileManagerProps) => (
  <Item onClick={() => showInFileManager(file.hostPath)}>
    <RevealInFolderIcon className="size-4" />
    {osConventions().fileManager}
  </Item>
)

/** The icon of the system's file manager. */
function RevealInFolderIcon({ className }: { className?: string }) {
  // Called before the platform check, so that the hook runs on every render, although only macOS
  // uses its result.
  const app = useFileManagerApp()
  if (!isMacOS()) return <FolderOpen className={className} />
  // Until an icon URL is there, or if there is none, src is undefined and the drawn glyph stands
  // in.
  return <IconWithFallback className={className} fallback={<FinderGlyph className={className} />} src={app?.iconUrl ?? undefined} />
}

export function ShowInFolderIcon({ className, kind }: { className?: string; kind: 'file' | 'folder' }) {
  if (!useOpenInFiles()) return <RevealInFolderIcon className={className} />
  return kind === 'file' ? <FolderOpen className={className} /> : <Folder className={className} />
}

/** A face in two halves, in the text colour. */
const FinderGlyph = ({ className }: { className?: string }) => (
  <svg
    aria-hidden
    className={className}
    fill="none"
    stroke="currentColor"
    strokeLinecap="round"
    strokeLinejoin="round"
    strokeWidth={1.5}
    viewBox="0 0 24 24"
  >
    <rect height="18" rx="3.5" width="18" x="3" y="3" />
    <path d="M13 3c-2 3.5-2.5 6.5-2.5 10H13c0 3 .3 5.5 1 8M7.5 8v1.5M16.5 8v1.5M7 15.5c3 2 7 2 10 0" />
  </svg>
)
