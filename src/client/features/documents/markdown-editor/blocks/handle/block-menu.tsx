/*
 * Draws the menu for one block and reports each choice through `onAct`, without changing the
 * document itself. It is open from the moment it is mounted, so the parent opens it by rendering
 * it and takes it away in `onClosed`. Giving up the focus is reported separately through
 * `onLeave`, which says whether the person chose to ask about the block. The rows for kinds and
 * for tables appear only if the block has a kind or a table place was given.
 */
import type { EditorView } from '@milkdown/kit/prose/view'
import { ArrowDown, ArrowUp, Check, Columns2, Copy, Plus, Repeat2, Rows2, Trash2 } from 'lucide-react'
import { useRef, type ComponentProps } from 'react'
import { formatAcceleratorText } from '../../../../../kit/tools/format-accelerator.ts'
import {
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuShortcut,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from '../../../../../kit/ui/dropdown-menu.tsx'
import { TesselwickGlyph } from '../../../../../kit/ui/glyph-button.tsx'
import { kindOf, type BlockKind } from '../block-kinds.ts'
import type { BlockTarget } from '../change-block.ts'
import { KIND_CHOICES } from '../kind-choices.ts'
import { TextMenu, TextMenuContent } from '../text-menu.tsx'
import type { TableAct, TablePlace } from '../tables/change-table.ts'
import { ColumnMenuRows, RowMenuRows } from '../tables/table-menus.tsx'

/**
 * Plain strings act on the whole block, and objects carry a detail, told apart by whether they
 * have `into`. The handle's `run` treats a string it has no branch for as a move down, so a new
 * one needs its own branch there.
 */
export type BlockAct = 'select' | 'add' | 'duplicate' | 'up' | 'down' | 'remove' | { into: BlockKind } | { table: TableAct }

type BlockMenuProps = {
  anchor: ComponentProps<typeof TextMenuContent>['anchor']
  /** Whether the person can ask about the block. */
  canAsk: boolean
  /**
   * The block as it was when the menu opened. It serves to find the current kind; the parent looks
   * the block up again before changing it.
   */
  target: BlockTarget
  view: EditorView
  /** The caret's position in the table, if the block is one. */
  table: TablePlace | undefined
  /**
   * Called as an item is selected, before `onClosed`, so the parent's state for this menu is still
   * there.
   */
  onAct: (act: BlockAct) => void
  /** Called when the menu gives up the focus, either to the text or to ask about the block, which is then selected. */
  onLeave: (isAsking: boolean) => void
  /** Called after the closing animation. */
  onClosed: () => void
}

const ICON = { absoluteStrokeWidth: true, size: 16, strokeWidth: 1.5 }

export function BlockMenu({ anchor, canAsk, onAct, onClosed, onLeave, table, target, view }: BlockMenuProps) {
  // Undefined for a block that has no kind, which leaves out "Turn into".
  const kind = kindOf(target.node, target.parent)
  // Set when "Ask about this" is chosen and read as the menu gives up the focus. A ref is enough,
  // since nothing drawn depends on it.
  const isAsking = useRef(false)
  return (
    <TextMenu defaultOpen onOpenChangeComplete={(isOpen) => !isOpen && onClosed()}>
      <TextMenuContent
        anchor={anchor}
        className="w-54"
        onCloseAutoFocus={(event) => {
          // Stops the menu from putting the focus back by itself, which would compete with where
          // `onLeave` sends it.
          event.preventDefault()
          onLeave(isAsking.current)
        }}
        view={view}
      >
        {canAsk && (
          <>
            <DropdownMenuItem
              onSelect={() => {
                // Only noted here. The block is selected at once, but the asking waits for
                // `onLeave`, when the menu no longer holds the focus and the selection is in
                // place.
                isAsking.current = true
                onAct('select')
              }}
            >
              <TesselwickGlyph className="text-brand-ink!" size={16} />
              Ask about this
            </DropdownMenuItem>
            <DropdownMenuSeparator />
          </>
        )}
        {kind && (
          <DropdownMenuSub>
            <DropdownMenuSubTrigger>
              <Repeat2 {...ICON} />
              Turn into
            </DropdownMenuSubTrigger>
            <DropdownMenuSubContent className="w-44">
              <KindRows kind={kind} onKind={(into) => onAct({ into })} />
            </DropdownMenuSubContent>
          </DropdownMenuSub>
        )}
        {table &&
          [['Row', Rows2, RowMenuRows] as const, ['Column', Columns2, ColumnMenuRows] as const].map(([label, Icon, Rows]) => (
            <DropdownMenuSub key={label}>
              <DropdownMenuSubTrigger>
                <Icon {...ICON} />
                {label}
              </DropdownMenuSubTrigger>
              <DropdownMenuSubContent className="w-54">
                <Rows onAct={(act) => onAct({ table: act })} place={table} />
              </DropdownMenuSubContent>
            </DropdownMenuSub>
          ))}
        <DropdownMenuItem onSelect={() => onAct('add')}>
          <Plus {...ICON} />
          Add below
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => onAct('duplicate')}>
          <Copy {...ICON} />
          Duplicate
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => onAct('up')}>
          <ArrowUp {...ICON} />
          Move up
          <DropdownMenuShortcut>{formatAcceleratorText('Alt+Up')}</DropdownMenuShortcut>
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => onAct('down')}>
          <ArrowDown {...ICON} />
          Move down
          <DropdownMenuShortcut>{formatAcceleratorText('Alt+Down')}</DropdownMenuShortcut>
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem onSelect={() => onAct('remove')} variant="destructive">
          <Trash2 {...ICON} />
          Remove
        </DropdownMenuItem>
      </TextMenuContent>
    </TextMenu>
  )
}

/** The kinds of blocks as menu items. The current one is ticked. */
export const KindRows = ({ kind, onKind }: { kind: BlockKind | undefined; onKind: (kind: BlockKind) => void }) =>
  KIND_CHOICES.map(({ icon: Icon, kind: each, label }) => (
    <DropdownMenuItem key={each} onSelect={() => onKind(each)}>
      <Icon {...ICON} />
      {label}
      {each === kind && <Check aria-label="now" className="ml-auto" size={14} strokeWidth={2} />}
    </DropdownMenuItem>
  ))
