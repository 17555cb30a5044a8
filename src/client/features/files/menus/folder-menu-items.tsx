/*
 * Turns a set of actions into the rows of a Files menu. The menu's parts come in as components, so
 * the same rows work in a context menu and in a dropdown. Which rows appear depends on the actions
 * that are present, while the order, labels and shortcuts are decided here. Rows are collected
 * into groups first, and separators are added only after the missing ones have been removed.
 */
import {
  AppWindow,
  ClipboardPaste,
  Copy,
  CopyPlus,
  Eye,
  FolderOpen,
  FolderPlus,
  FolderInput,
  Info,
  Link,
  PencilLine,
  Pin,
  PinOff,
  Scissors,
  SquareArrowOutUpRight,
  SquarePlus,
  Trash2,
  type LucideIcon,
} from 'lucide-react'
import { Fragment, type ReactNode } from 'react'
import { isMacOS, osConventions } from '../../../../shared/os-conventions.ts'
import { listingKeys } from '../../../common/files/listing/listing-commands.ts'
import { ConvertMenuItem } from '../../documents/open-elsewhere/convert-files.tsx'
import { OpenInAppMenuItems } from '../../documents/open-elsewhere/open-in-app-menu-items.tsx'
import { TesselwickGlyph } from '../../../kit/ui/glyph-button.tsx'
import type { MenuComponents } from '../../../kit/ui/menu-components.ts'
import type { MenuActions } from './menu-actions.ts'

/**
 * `menuComponents` has to match the menu that surrounds the rows, since its items are rendered
 * inside that menu.
 */
type FolderMenuItemsProps = {
  actions: MenuActions
  menuComponents: MenuComponents
  /** Set for the toolbar's menu, where people look for this item. */
  newFolderFirst?: boolean
}

/** The rows of every menu in Files, in the order of the system's own file manager. */
export function FolderMenuItems({ actions, menuComponents, newFolderFirst = false }: FolderMenuItemsProps) {
  const { converts, group, item, kept, opensOutside, pin } = actions
  const { Separator } = menuComponents
  const keys = listingKeys()
  const { showInFileManager, trash } = osConventions()
  // A reason in `kept` disables the trash, rename, duplicate and cut rows but leaves them visible.
  // Opening and copying still work, and the reason is shown below the last group.
  const isOff = kept !== undefined
  // True only for the menu of a single folder row, where pasting and moving go into that folder.
  // The rows then show no shortcut.
  const isInto = item?.kind === 'folder' && !group
  // Without `run` this returns undefined, which the filter below removes. The label is also the
  // React key, so two rows of one group can't share a label.
  const row = (label: string, icon: LucideIcon, run: (() => void) | undefined, more: Partial<RowProps> = {}) =>
    run && <Row icon={icon} key={label} label={label} menuComponents={menuComponents} run={run} {...more} />

  // Built once and placed in one of two positions. The other position gets `false` and disappears.
  const newFolder = row('New folder', FolderPlus, actions.onNewFolder, { shortcut: keys.newFolder })
  // An array, because it stands as a group of its own: after the opening rows on macOS, at the
  // very end elsewhere.
  const toTrash = [row(`Move to ${trash}`, Trash2, actions.onTrash, { isOff, shortcut: keys.trash, variant: 'destructive' })]
  // Entries may be false or undefined here. Ask has two positions that exclude each other: at the
  // end of the editing rows if there is an item, otherwise before the path rows.
  const groups: ReactNode[][] = [
    [newFolderFirst && newFolder],
    [
      row('Open', FolderOpen, actions.onOpen, { shortcut: keys.open }),
      row(group ? 'Open in new tabs' : 'Open in new tab', SquarePlus, actions.onOpenInNewTab),
      row('Open in new window', AppWindow, actions.onOpenInNewWindow),
      opensOutside && <OpenInAppMenuItems key="outside" menuComponents={menuComponents} target={opensOutside} />,
      row('Show in folder', FolderInput, actions.onShowInFolder),
    ],
    isMacOS() ? toTrash : [],
    [
      !newFolderFirst && newFolder,
      row('Info', Info, actions.onInfo, { shortcut: keys.info }),
      row('Rename', PencilLine, actions.onRename, { isOff, shortcut: keys.rename }),
      row('Duplicate', CopyPlus, actions.onDuplicate, { isOff, shortcut: keys.duplicate }),
      row('Quick Look', Eye, actions.onQuickLook, { shortcut: keys.preview }),
      row('Cut', Scissors, actions.onCut, { isOff, shortcut: keys.cut }),
      row('Copy', Copy, actions.onCopy, { shortcut: keys.copy }),
      row(isInto ? 'Paste into this folder' : 'Paste', ClipboardPaste, actions.paste, { shortcut: isInto ? undefined : keys.paste }),
      row('Move here', FolderInput, actions.moveHere, { shortcut: isInto ? undefined : keys.moveHere }),
      converts && <ConvertMenuItem hostPaths={converts} key="convert" menuComponents={menuComponents} />,
      item && <AskRow key="ask" menuComponents={menuComponents} run={actions.onNewDraft} />,
    ],
    [
      !item && <AskRow key="ask" menuComponents={menuComponents} run={actions.onNewDraft} />,
      row(group ? 'Copy paths' : 'Copy path', Link, actions.onCopyPath, { shortcut: keys.copyPath }),
      row(showInFileManager, SquareArrowOutUpRight, actions.onShowInFileManager),
      pin && row(pin.isPinned ? 'Unpin' : 'Pin', pin.isPinned ? PinOff : Pin, pin.onToggle),
    ],
    isMacOS() ? [] : toTrash,
  ]
  // Removing missing rows and then empty groups must come before the numbering, or `index > 0`
  // would put a separator at the top. With only `onNewFolder` and `onCopyPath` set, two groups
  // remain with one separator between them.
  return (
    <>
      {groups
        .map((rows) => rows.filter(Boolean))
        .filter(({ length }) => length)
        .map((rows, index) => (
          <Fragment key={index}>
            {index > 0 && <Separator />}
            {rows}
          </Fragment>
        ))}
      {kept && (
        <>
          <Separator />
          <p className="max-w-64 px-2 py-1 text-xs text-pretty text-muted-foreground">{kept}</p>
        </>
      )}
    </>
  )
}

type RowProps = {
  icon: LucideIcon
  isOff?: boolean
  label: string
  menuComponents: MenuComponents
  /**
   * Required here, unlike in the actions, because `row` creates a Row only if there is something
   * to run.
   */
  run: () => void
  shortcut?: string
  variant?: 'default' | 'destructive'
}

/**
 * `Icon`, `Item` and `Shortcut` need capitals, since JSX takes a lower-case tag for a built-in
 * element. The shortcut is only displayed here and binds no key.
 */
const Row = ({ icon: Icon, isOff = false, label, menuComponents: { Item, Shortcut }, run, shortcut, variant }: RowProps) => (
  <Item disabled={isOff} onClick={run} variant={variant}>
    <Icon absoluteStrokeWidth size={16} strokeWidth={1.5} />
    {label}
    {shortcut && <Shortcut>{shortcut}</Shortcut>}
  </Item>
)

/** The Ask item, which always has the app's icon. */
export const AskRow = ({ menuComponents: { Item }, run }: { menuComponents: MenuComponents; run: (() => void) | undefined }) =>
  run && (
    <Item onClick={run}>
      <TesselwickGlyph size={16} />
      Ask
    </Item>
  )
