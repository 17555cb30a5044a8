/*
 * Shows a rendered reply and a plain message, and puts a function on the window that returns both
 * copied forms of the current selection.
 */
import { Markdown } from '../markdown.tsx'
import { Prose } from '../prose.tsx'
import { formsOfRange } from './selected-forms.ts'

const REPLY = `
Hello **Ann**,
see [the shop](https://shop.test/).

| A | B |
| --- | --: |
| x $$y^2$$ | 1 |
| z | 2 |

28. one
5. two
6. three

\`\`\`message
To: marta@choir.test
Subject: Seats

Hello Marta,
bye
\`\`\`

\`\`\`py
if a:
  b = 2 * 3
\`\`\`
`

/** The test selects something and asks for what is copied of it. */
Object.assign(window, { copied: () => formsOfRange(getSelection()!.getRangeAt(0)) })

/**
 * The outer box turns selection off, so the message has to allow it again, or nothing of it would
 * be copied.
 */
export const Reply = () => (
  <main className="bg-background p-8 select-none">
    <Prose headings="session" id="reply" size="md">
      <Markdown isReply markdown={REPLY} />
    </Prose>
    <div className="whitespace-pre-wrap select-text" id="message">
      {'for x:\n  go(x)'}
    </div>
  </main>
)
