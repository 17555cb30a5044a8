import { TextSelection, type EditorState } from '@milkdown/kit/prose/state'
import type { EditorView } from '@milkdown/kit/prose/view'
import { useEffect, useMemo, useState, type FormEvent, type ReactNode } from 'react'
import { formatAcceleratorText } from '../../../../kit/tools/format-accelerator.ts'
import { CaretPanel, anchorAtPosition } from '../../../../kit/ui/caret-panel.tsx'
import { LinkDestination } from '../../../../common/links/link-destination.tsx'
import { Button } from '../../../../kit/ui/button.tsx'
import { Input } from '../../../../kit/ui/input.tsx'
import { useEditorState } from '../blocks/follow-editor.ts'
import type { DocumentPartProps } from '../editor-part.ts'
import { keepPlace, type KeptPlace } from '../kept-places.ts'
import { linkRanges, type LinkRange } from './document-links.ts'
import { hrefOfWords, openLink } from './open-link.ts'

type LinkForm = { at: number; href: string; place: KeptPlace }

const forms = new WeakMap<EditorView, () => void>()

/** Asks the person for the address of the selected words, or of the link at the caret. */
export const askForAddress = (view: EditorView): void => forms.get(view)?.()

/** Shows where the link at the caret leads, opens it, and lets the person change its address. */
export function LinkBar({ host, session: { view } }: DocumentPartProps) {
  const link = useLinkAtCaret(view)
  const [form, setForm] = useState<LinkForm>()
  const [closed, setClosed] = useState<typeof link>()
  useEffect(() => {
    const close = ({ key }: KeyboardEvent) => key === 'Escape' && setClosed(link)
    view.dom.addEventListener('keydown', close)
    return () => view.dom.removeEventListener('keydown', close)
  }, [link, view])

  const change = (known: Pick<LinkRange, 'from' | 'to' | 'href'> | undefined) => {
    const { from, to } = known ?? view.state.selection
    if (from < to) setForm({ at: from, href: known?.href ?? '', place: keepPlace(view, from, to) })
  }
  useEffect(() => {
    forms.set(view, () => change(linkAtCaret(view.state)))
    return () => void forms.delete(view)
  })
  const leave = () => {
    form?.place.release()
    setForm(undefined)
  }
  const setAddress = async (words: string) => {
    const range = form?.place.now()
    leave()
    view.focus()
    if (!range) return
    const place = keepPlace(view, range.from, range.to)
    // What is typed next goes on behind the words, and doesn't replace them.
    const { doc, selection, tr } = view.state
    if (!selection.empty) view.dispatch(tr.setSelection(TextSelection.create(doc, range.to)))
    setLink(place, await hrefOfWords(words, host.folder))
  }
  const setLink = (place: KeptPlace, address: string) => {
    const range = place.now()
    place.release()
    if (!range || address === form?.href) return
    const { schema, tr } = view.state
    tr.removeMark(range.from, range.to, schema.marks.link)
    if (address) tr.addMark(range.from, range.to, schema.marks.link.create({ href: address }))
    view.dispatch(tr)
  }

  if (form)
    return (
      <LinkPanel at={form.at} view={view}>
        <AddressForm
          href={form.href}
          onCancel={() => {
            leave()
            view.focus()
          }}
          onLeave={leave}
          onSet={(words) => void setAddress(words)}
        />
      </LinkPanel>
    )
  if (!link || link === closed) return null
  return (
    <LinkPanel at={link.from} view={view}>
      <div className="mr-1 line-clamp-1 max-w-80">
        <LinkDestination url={link.href} />
      </div>
      <Button
        onClick={() => void openLink(link.href, false, host)}
        size="xs"
        title={formatAcceleratorText('CmdOrCtrl+Click')}
        variant="ghost"
      >
        Open
      </Button>
      <Button onClick={() => change(link)} size="xs" variant="ghost">
        Change
      </Button>
    </LinkPanel>
  )
}

type AddressFormProps = { href: string; onCancel: () => void; onLeave: () => void; onSet: (address: string) => void }

function AddressForm({ href, onCancel, onLeave, onSet }: AddressFormProps) {
  const submit = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault()
    const address = new FormData(event.currentTarget).get('address')
    if (typeof address === 'string') onSet(address.trim())
  }
  return (
    <form className="flex items-center gap-1" onSubmit={submit}>
      <Input
        aria-label="Address"
        autoFocus
        className="h-6 w-72 text-xs"
        defaultValue={href}
        name="address"
        onBlur={onLeave}
        onFocus={(event) => event.currentTarget.select()}
        onKeyDown={(event) => event.key === 'Escape' && onCancel()}
        // The panel prevents clicks from moving the focus, but this field needs them to place the caret.
        onMouseDown={(event) => event.stopPropagation()}
        placeholder="Paste an address, or a file’s path"
        spellCheck={false}
      />
      <Button size="xs" type="submit" variant="ghost">
        Done
      </Button>
      {href && (
        <Button onClick={() => onSet('')} size="xs" type="button" variant="ghost">
          Remove
        </Button>
      )}
    </form>
  )
}

function LinkPanel({ at, children, view }: { at: number; children: ReactNode; view: EditorView }) {
  const anchor = useMemo(() => anchorAtPosition(view, at), [at, view])
  return (
    <CaretPanel anchor={anchor} className="flex items-center py-1 pr-1 pl-2.5 text-xs" side="top">
      {children}
    </CaretPanel>
  )
}

/** The link at the caret. Returns the same object while the link doesn't change. */
function useLinkAtCaret(view: EditorView): Pick<LinkRange, 'from' | 'to' | 'href'> | undefined {
  const known = useEditorState(view, (state, { dom }) => {
    const link = dom.contains(document.activeElement) ? linkAtCaret(state) : undefined
    return link && JSON.stringify({ from: link.from, to: link.to, href: link.href })
  })
  return useMemo(() => (known === undefined ? undefined : JSON.parse(known)), [known])
}

function linkAtCaret({ selection: { $head, empty, head } }: EditorState): LinkRange | undefined {
  if (!empty || !$head.parent.isTextblock) return undefined
  const start = $head.start()
  return linkRanges($head.parent)
    .map((link) => ({ ...link, from: link.from + start, to: link.to + start }))
    .find(({ from, to }) => from <= head && head <= to)
}
