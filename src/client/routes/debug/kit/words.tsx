/*
 * Draws two blocks from fixed samples. Both send their Markdown through the same Prose and
 * Markdown pair with the same settings, so they differ by their text alone; the second adds site
 * marks, an icon button and an error card below it.
 */
import { ArrowUpRight } from 'lucide-react'
import { ErrorCardShell } from '../../../components/error-cards/error-card-shell.tsx'
import { ErrorDetails } from '../../../components/error-cards/error-details.tsx'
import { IconButton } from '../../../components/icon-button.tsx'
import { FaviconFallback } from '../../../components/links/site-icon.tsx'
import { Markdown } from '../../../components/markdown/markdown.tsx'
import { Prose } from '../../../components/markdown/prose.tsx'
import { SAMPLE_REPLY } from '../../../components/markdown/sample-reply.ts'
import { Button } from '../../../components/ui/button.tsx'
import { Row, Section } from './section.tsx'

/**
 * The backticks of the fence are escaped because the whole text is a template literal. It holds a
 * fenced block marked `message` and three links: a relative path with a bare space in it, and two
 * in the app's own scheme, for a memory and for a setting.
 */
const MESSAGE = `\`\`\`message
To: Marta <marta@choir.example>, Jonas
Subject: Seats in the coach

Could you tell me by Friday how many of us come?
\`\`\`

See [the plan](My Notes/plan.md), [your memory of it](tesselwick://memory/Tour) and [Settings](tesselwick://settings/zoom).`

/** A reply as a chat shows it, and what stands in the place of a screen that failed. */
export const Words = () => (
  <Section title="Written text">
    <Prose headings="session" size="md">
      <Markdown markdown={SAMPLE_REPLY} />
    </Prose>
  </Section>
)

export const CardsInText = () => (
  <Section title="Cards in text, and errors">
    <Prose headings="session" size="md">
      <Markdown markdown={MESSAGE} />
    </Prose>
    <Row>
      {['coaches.example', 'www.ghent.example', '127.0.0.1'].map((host) => (
        <FaviconFallback key={host} label={host} />
      ))}
      <IconButton icon={ArrowUpRight} tooltip="Open in its own window" />
    </Row>
    <ErrorCardShell
      actions={<Button variant="brand">Try again</Button>}
      description="What you wrote is kept. Try again, or go back if it keeps happening."
    >
      <ErrorDetails error={new Error('The list could not be read', { cause: 'The disk did not answer' })} />
    </ErrorCardShell>
  </Section>
)
