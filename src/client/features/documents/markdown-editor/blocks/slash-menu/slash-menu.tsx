import { Fragment, useEffect, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import type { DocumentPartProps } from '../../editor-part.ts'
import { useEditorState } from '../follow-editor.ts'
import { fitSlashMenu } from '../placement.ts'
import { GROUPS } from './slash-items.ts'
import { choose, isShown, optionId } from './slash-menu-plugin.ts'
import { ordered, SLASH_KEY, type SlashState } from './slash-state.ts'

/** The menu of what a line can become. It is open at the caret while the line starts with a slash. */
export function SlashMenu({ host, session }: DocumentPartProps) {
  const menu = useEditorState(session.view, (state, view) => (view.hasFocus() ? SLASH_KEY.getState(state) : undefined))
  return isShown(menu) && createPortal(<OpenSlashMenu host={host} menu={menu} session={session} />, host.root)
}

function OpenSlashMenu({ host, menu, session: { ctx, view } }: Pick<DocumentPartProps, 'host' | 'session'> & { menu: SlashState }) {
  const list = useRef<HTMLDivElement>(null)
  const { active, from, items } = menu
  useLayoutEffect(
    () => fitSlashMenu(host.root, () => view.coordsAtPos(Math.min(from, view.state.doc.content.size))),
    [from, host, items, view],
  )
  useEffect(() => {
    const option = list.current?.querySelector<HTMLElement>('[aria-selected=true]')
    if (!list.current || !option) return
    const { clientHeight, scrollTop } = list.current
    const [top, bottom] = [option.offsetTop, option.offsetTop + option.offsetHeight]
    if (top < scrollTop || active === 0) list.current.scrollTop = active ? top : 0
    else if (bottom > scrollTop + clientHeight) list.current.scrollTop = bottom - clientHeight
  }, [active, items])
  return (
    // Clicks must not move the focus or the caret.
    <div
      className="md-slash-menu absolute m-0! top-0 left-0 z-30 w-56 rounded-lg bg-popover p-1 text-sm text-popover-foreground shadow-float-sm select-none"
      onMouseDown={(event) => event.preventDefault()}
    >
      <div aria-label="Blocks" className="md-slash-list relative overflow-y-auto overscroll-contain" ref={list} role="listbox">
        {items.map((item, index) => (
          <Fragment key={item.label}>
            {item.group !== items[index - 1]?.group && (
              <div className="px-2 pt-1.5 pb-1 text-xs font-medium text-muted-foreground" role="presentation">
                {GROUPS[item.group]}
              </div>
            )}
            <div
              aria-selected={index === active}
              className="flex h-7 items-center gap-2 rounded-sm px-2 aria-selected:bg-accent"
              id={optionId(index)}
              onClick={() => choose({ ctx, host, view }, item)}
              onPointerMove={() => index !== active && view.dispatch(ordered(view.state.tr, { active: index }))}
              role="option"
            >
              <item.icon absoluteStrokeWidth className="shrink-0 text-muted-foreground" size={16} strokeWidth={1.5} />
              {item.label}
            </div>
          </Fragment>
        ))}
      </div>
    </div>
  )
}
