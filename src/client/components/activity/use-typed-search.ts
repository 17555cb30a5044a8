import { useState } from 'react'

/** A field whose text stands in the address, which follows a moment later: what is typed meanwhile is not taken back. */
export function useTypedSearch(q: string, onSearch: (text: string) => void): { text: string; type: (text: string) => void } {
  const [field, setField] = useState({ text: q, sent: [] as readonly string[], address: q })
  if (q !== field.address) {
    const place = field.sent.indexOf(q)
    // An address that the field did not ask for comes from a link or a menu.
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
