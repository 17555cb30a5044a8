import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import type { EditAction, MenuCommand, MenuRow } from '../../../src/shared/menus.ts'
import type { ChordId } from '../../../src/shared/window-chords.ts'

/** A menu row as the main process builds it, with its text and its action. */
export type MenuTemplate = {
  label?: string
  type?: 'separator'
  accelerator?: string
  /** The chord that does the same as the row. */
  chord?: ChordId
  symbol?: string
  isDisabled?: boolean
  isVerbatim?: boolean
  submenu?: MenuTemplate[]
  edit?: EditAction
  /** Called with the window in which the menu was open. */
  click?: (window: AppWindow) => unknown
}

export const SEPARATOR: MenuTemplate = { type: 'separator' }

/** Removes menus without rows, and separators that don't separate anything. */
export function withoutGaps(template: readonly MenuTemplate[]): MenuTemplate[] {
  const rows = template
    .map((row) => (row.submenu ? { ...row, submenu: withoutGaps(row.submenu) } : row))
    .filter(({ submenu }) => !submenu || submenu.length > 0)
  const isSeparator = (index: number) => rows.at(index)?.type === 'separator'
  return rows.filter((_, index) => !isSeparator(index) || (index > 0 && index < rows.length - 1 && !isSeparator(index + 1)))
}

/**
 * Returns the rows as a window draws them, and their actions by the ids that the window sends back. An "&" in a menu's label marks its
 * access key.
 */
export function drawnMenu(template: readonly MenuTemplate[]): { rows: MenuRow[]; clicks: Map<string, NonNullable<MenuTemplate['click']>> } {
  const clicks = new Map<string, NonNullable<MenuTemplate['click']>>()
  const draw = (row: MenuTemplate): MenuRow => {
    if (row.type === 'separator') return { type: 'separator' }
    const { label = '', accelerator, chord, symbol, isDisabled, isVerbatim, edit, click } = row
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
      ...(chord && { chord }),
      ...(symbol && { symbol }),
      ...(isDisabled && { isDisabled }),
      ...(isVerbatim && { isVerbatim }),
      ...(edit && { edit }),
    }
  }
  return { rows: template.map(draw), clicks }
}

/**
 * Returns the current commands of a menu, each with the labels that lead to it. Leaves out editing commands, which belong to the focused
 * field.
 */
export const menuCommandsIn = (template: readonly MenuTemplate[], within = ''): (MenuCommand & Required<Pick<MenuTemplate, 'click'>>)[] =>
  template.flatMap(({ accelerator, chord, click, edit, isDisabled, label = '', submenu }) => {
    const id = `${within}${label}`
    if (submenu) return menuCommandsIn(submenu, `${id}/`)
    return click && !edit && !isDisabled ? [{ id, label, click, ...(accelerator && { accelerator }), ...(chord && { chord }) }] : []
  })
