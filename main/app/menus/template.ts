import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import type { EditAction, MenuCommand, MenuRow } from '../../../src/shared/menus.ts'
import type { ChordId } from '../../../src/shared/window-chords.ts'

/** A row as the main process builds it: what it shows and what it does. */
export type MenuTemplate = {
  label?: string
  type?: 'separator'
  accelerator?: string
  /** What the row does as a chord. */
  chord?: ChordId
  symbol?: string
  isDisabled?: boolean
  isVerbatim?: boolean
  submenu?: MenuTemplate[]
  edit?: EditAction
  /** Given the window in which the menu was open. */
  click?: (window: AppWindow) => unknown
}

export const SEPARATOR: MenuTemplate = { type: 'separator' }

/** Leaves out separators that part nothing and menus without rows. */
export function withoutGaps(template: readonly MenuTemplate[]): MenuTemplate[] {
  const rows = template
    .map((row) => (row.submenu ? { ...row, submenu: withoutGaps(row.submenu) } : row))
    .filter(({ submenu }) => !submenu || submenu.length > 0)
  const isSeparator = (index: number) => rows.at(index)?.type === 'separator'
  return rows.filter((_, index) => !isSeparator(index) || (index > 0 && index < rows.length - 1 && !isSeparator(index + 1)))
}

/** The rows as a window draws them, with what each does by the id that the window answers. An "&" in a menu's label marks its access key. */
export function drawnMenu(template: readonly MenuTemplate[]): { rows: MenuRow[]; clicks: Map<string, NonNullable<MenuTemplate['click']>> } {
  const clicks = new Map<string, NonNullable<MenuTemplate['click']>>()
  const draw = (row: MenuTemplate): MenuRow => {
    if (row.type === 'separator') return { type: 'separator' }
    const { label = '', accelerator, symbol, isDisabled, isVerbatim, edit, click } = row
    if (row.submenu) {
      const accessKey = /&(.)/.exec(label)?.[1]?.toLowerCase()
      return { type: 'menu', label: label.replace('&', ''), ...(accessKey && { accessKey }), rows: row.submenu.map(draw) }
    }
    const id = `row-${clicks.size + 1}`
    clicks.set(id, click ?? (() => {}))
    return {
      type: 'row',
      id,
      label,
      ...(accelerator && { accelerator }),
      ...(symbol && { symbol }),
      ...(isDisabled && { isDisabled }),
      ...(isVerbatim && { isVerbatim }),
      ...(edit && { edit }),
    }
  }
  return { rows: template.map(draw), clicks }
}

/** What the rows of a menu do now, each with the labels that lead to it. Editing is left to the field that has the keyboard. */
export const commandsIn = (template: readonly MenuTemplate[], within = ''): (MenuCommand & Required<Pick<MenuTemplate, 'click'>>)[] =>
  template.flatMap(({ accelerator, chord, click, edit, isDisabled, label = '', submenu }) => {
    const id = `${within}${label}`
    if (submenu) return commandsIn(submenu, `${id}/`)
    return click && !edit && !isDisabled ? [{ id, label, click, ...(accelerator && { accelerator }), ...(chord && { chord }) }] : []
  })
