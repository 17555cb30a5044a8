import { useState } from 'react'

/** Inserts markup like a careless library would. The test uses the button and the field like a person does. */
export function MarkupFromText() {
  const [markup, setMarkup] = useState('')
  return (
    <main>
      <textarea aria-label="Markup" value={markup} onChange={(event) => setMarkup(event.target.value)} />
      <div data-testid="result" dangerouslySetInnerHTML={{ __html: markup }} />
    </main>
  )
}
