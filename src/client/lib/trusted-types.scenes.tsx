import { useState } from 'react'

/** Sets markup as a careless library would. The button and the field stand for a person who looks on. */
export function MarkupFromText() {
  const [markup, setMarkup] = useState('')
  return (
    <main>
      <textarea aria-label="Markup" value={markup} onChange={(event) => setMarkup(event.target.value)} />
      <div data-testid="result" dangerouslySetInnerHTML={{ __html: markup }} />
    </main>
  )
}
