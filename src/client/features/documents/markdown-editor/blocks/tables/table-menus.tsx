import {
  AlignCenter,
  AlignLeft,
  AlignRight,
  ArrowDown,
  ArrowDownToLine,
  ArrowLeft,
  ArrowLeftToLine,
  ArrowRight,
  ArrowRightToLine,
  ArrowUp,
  ArrowUpToLine,
  Check,
  Trash2,
  type LucideIcon,
} from 'lucide-react'
import { DropdownMenuItem, DropdownMenuSeparator } from '../../../../../kit/ui/dropdown-menu.tsx'
import type { Alignment, TableAct, TablePlace } from './change-table.ts'

type TableRowsProps = { place: TablePlace; onAct: (act: TableAct) => void }
type RowProps = { icon: LucideIcon; isNow?: boolean; isOff?: boolean; label: string; onSelect: () => void }

const Row = ({ icon: Icon, isNow, isOff, label, onSelect }: RowProps) => (
  <DropdownMenuItem disabled={isOff} onSelect={onSelect} variant={Icon === Trash2 ? 'destructive' : 'default'}>
    <Icon absoluteStrokeWidth size={16} strokeWidth={1.5} />
    {label}
    {isNow && <Check aria-label="now" className="ml-auto" size={14} strokeWidth={2} />}
  </DropdownMenuItem>
)

/** The menu of a table's row. The header row can't be moved. */
export const RowMenuRows = ({ onAct, place: { row, rows } }: TableRowsProps) => (
  <>
    <Row icon={ArrowUpToLine} isOff={row === 0} label="Add a row above" onSelect={() => onAct('row-above')} />
    <Row icon={ArrowDownToLine} label="Add a row below" onSelect={() => onAct('row-below')} />
    <Row icon={ArrowUp} isOff={row <= 1} label="Move up" onSelect={() => onAct('row-up')} />
    <Row icon={ArrowDown} isOff={row === 0 || row === rows - 1} label="Move down" onSelect={() => onAct('row-down')} />
    <DropdownMenuSeparator />
    <Row icon={Trash2} isOff={row === 0 || rows <= 2} label="Delete the row" onSelect={() => onAct('row-delete')} />
  </>
)

const ALIGNMENTS: readonly { align: Alignment; icon: LucideIcon; label: string }[] = [
  { align: 'left', icon: AlignLeft, label: 'Left' },
  { align: 'center', icon: AlignCenter, label: 'Centred' },
  { align: 'right', icon: AlignRight, label: 'Right' },
]

export const ColumnMenuRows = ({ onAct, place: { alignment, column, columns, isFromRight } }: TableRowsProps) => (
  <>
    <Row icon={isFromRight ? ArrowRightToLine : ArrowLeftToLine} label="Add a column before" onSelect={() => onAct('column-before')} />
    <Row icon={isFromRight ? ArrowLeftToLine : ArrowRightToLine} label="Add a column after" onSelect={() => onAct('column-after')} />
    <Row icon={ArrowLeft} isOff={column === (isFromRight ? columns - 1 : 0)} label="Move left" onSelect={() => onAct('column-left')} />
    <Row icon={ArrowRight} isOff={column === (isFromRight ? 0 : columns - 1)} label="Move right" onSelect={() => onAct('column-right')} />
    <DropdownMenuSeparator />
    {ALIGNMENTS.map(({ align, icon, label }) => (
      <Row icon={icon} isNow={align === alignment} key={align} label={label} onSelect={() => onAct({ align })} />
    ))}
    <DropdownMenuSeparator />
    <Row icon={Trash2} isOff={columns === 1} label="Delete the column" onSelect={() => onAct('column-delete')} />
  </>
)
