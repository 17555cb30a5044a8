/*
 * Shows pieces that appear within a chat's text: a message card and links drawn from Markdown,
 * then site icons without a picture and an icon button.
 */
import { ArrowUpRight } from 'lucide-react'
import { IconButton } from '../../../../components/icon-button.tsx'
import { FaviconFallback } from '../../../../components/links/site-icon.tsx'
import { Markdown } from '../../../../components/markdown/markdown.tsx'
import { Prose } from '../../../../components/markdown/prose.tsx'
import { Row, Section } from './section.tsx'

/**
 * The backticks are escaped because the text stands in a template literal. Its three links differ
 * in target: a relative path with a space, and two addresses within the app.
 */
const MESSAGE = `\`\`\`message
To: Marta <marta@choir.example>, Jonas
Subject: Seats in the coach

Could you tell me by Friday how many of us come?
\`\`\`

See [the plan](My Notes/plan.md), [your memory of it](tesselwick://memory/Tour) and [Settings](tesselwick://settings/zoom).`

export const CardsInText = () => (
  <Section id="cards-in-text">
    <Prose headings="session" size="md">
      <Markdown markdown={MESSAGE} />
    </Prose>
    <Row>
      {['coaches.example', 'www.ghent.example', '127.0.0.1'].map((host) => (
        <FaviconFallback key={host} label={host} />
      ))}
      <IconButton icon={ArrowUpRight} tooltip="Open in its own window" />
    </Row>
  </Section>
)
