import { Search, X } from 'lucide-react'
import { useState } from 'react'
import { IconButton } from '../../kit/ui/icon-button.tsx'
import { InputGroup, InputGroupAddon, InputGroupInput } from '../../kit/ui/input-group.tsx'

export function SearchActivity({ onSearch, q }: { onSearch: (text: string) => void; q: string }) {
  const { text, type } = useTypedSearch(q, onSearch)
  return (
    <InputGroup className="ml-auto h-7 max-w-64 flex-1 basis-40 rounded-sm">
      <InputGroupAddon className="pl-2">
        <Search size={14} />
      </InputGroupAddon>
      <InputGroupInput
        aria-label="Search activity"
        className="px-1.5"
        onChange={({ target }) => type(target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Escape' || !text || event.nativeEvent.isComposing) return
          event.stopPropagation()
          type('')
        }}
        placeholder="Search activity"
        spellCheck={false}
        value={text}
      />
      {text && <IconButton className="mr-0.5 size-6 p-0" icon={X} onClick={() => type('')} tooltip="Clear search" />}
    </InputGroup>
  )
}

/**
 * The search field's text is also part of the address, which updates a moment later. That update must not undo what was typed meanwhile.
 */
function useTypedSearch(q: string, onSearch: (text: string) => void): { text: string; type: (text: string) => void } {
  const [field, setField] = useState({ text: q, sent: [] as readonly string[], address: q })
  if (q !== field.address) {
    const place = field.sent.indexOf(q)
    // The field didn't ask for this address: it comes from a link or a menu.
    setField(place < 0 ? { text: q, sent: [], address: q } : { ...field, sent: field.sent.slice(place + 1), address: q })
  }
  return {
    text: field.text,
    type(text) {
      setField((before) => ({ ...before, text, sent: [...before.sent, text] }))
      onSearch(text)
    },
  }
}
