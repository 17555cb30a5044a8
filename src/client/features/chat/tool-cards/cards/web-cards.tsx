/*
 * Draws the cards for a web search and for a fetched page. The output of a search is narrowed to
 * results or a failure. Results feed a line of facts, an optional summary and the list of sources,
 * while a failure is handed to the provider message along with the retry callback. A fetch shows a
 * link to the page and its text, either rendered as markdown or as code. Markdown on both cards
 * goes through one shared wrapper, which keeps pictures hidden.
 */
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import type { WebSearchResults } from '@tesselwick/workspace/lib/agent-tools/tools/web.ts'
import type { ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { partEndedAt } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { formatDuration } from '../../../../kit/tools/format-time.ts'
import { modelDisplayName } from '../../../../common/models/notice/model-display-name.ts'
import { UNTRUSTED_FILE_IMAGE_KINDS } from '../../../../common/markdown/image-policy.ts'
import { AIProviderIcon } from '../../../../common/providers/ai-provider-icon.tsx'
import { SourceLink } from '../../../../common/links/source-link.tsx'
import { useToolCallSession, useTranscriptServices, type ToolCardProps } from '../../../../common/chats/contexts.ts'
import { SessionMarkdown } from '../../../../common/markdown/session-markdown.tsx'
import { StepSentence } from '../step-sentence.tsx'
import { ToolCardCode } from '../tool-card/tool-card-code.tsx'
import { ToolCardSection } from '../tool-card/tool-card-section.tsx'
import { ToolCard, ToolCardHeader } from '../tool-card/tool-card.tsx'
import { toolInputOf, toolOutputOf } from './call-fields.ts'
import { ToolCapabilityFailure } from './capability-failure.tsx'

export function ToolWebSearch({ chatId, onRetry, part }: ToolCardProps) {
  // This comes from the call's session, not from the part. It drives the searching note, the
  // streaming of the summary and, through SearchFacts, whether a duration may be shown.
  const { isRunning } = useToolCallSession()
  const answer = toolOutputOf('web_search', part)
  const { query } = toolInputOf('web_search', part)
  // Stays undefined both before there is a readable output and after a failure. The card therefore
  // tests for a failure separately, so that the facts appear while the search is running but not
  // above an error.
  const results = answer?.state === 'success' ? answer.results : undefined
  return (
    <ToolCard>
      {query && (
        <ToolCardHeader className="last:border-b-0">
          <span className="min-w-0 wrap-anywhere">{query}</span>
        </ToolCardHeader>
      )}
      {answer?.state !== 'failure' && <SearchFacts part={part} results={results} searching={isRunning} />}
      {results?.kind === 'summary' && results.text && (
        <ToolCardSection borderBottom={results.sources.length > 0} collapsedHeight={320} copyText={results.text}>
          <ForeignText chatId={chatId} className="px-3.5 py-2.5" isStreaming={isRunning} text={results.text} />
        </ToolCardSection>
      )}
      {results && results.sources.length > 0 && (
        <ToolCardSection collapsedHeight={320}>
          <ul className="flex flex-col gap-3 px-3.5 py-2.5">
            {results.sources.map((source, index) => (
              <li className="flex min-w-0 flex-col gap-1" key={index}>
                <SourceLink title={source.title} url={source.url} />
                {'text' in source && source.text && (
                  <ForeignText chatId={chatId} className="line-clamp-6 pl-6 text-soft-foreground" text={source.text} />
                )}
              </li>
            ))}
          </ul>
        </ToolCardSection>
      )}
      {answer?.state === 'failure' && (
        <ToolCapabilityFailure
          errorMessage={answer.errorMessage}
          onRetry={onRetry}
          providerGuardDescription={NEEDS_PROVIDER.has(answer.errorType) ? 'Add a provider that can search the web.' : undefined}
          responseBody={answer.responseBody}
          retryMessage="Try the search again."
        />
      )}
    </ToolCard>
  )
}

/**
 * Only these error types lead to a provider description, and without one ToolCapabilityFailure
 * shows no button. Other failures thus show their message with no way to retry from the card. The
 * set holds plain strings, so an error type it doesn't know is simply not found.
 */
const NEEDS_PROVIDER: ReadonlySet<string> = new Set(['no-search-backend', 'not-authenticated'])

/**
 * `isStreaming` is passed only for a search summary, which may still be growing. Source excerpts
 * and fetched pages leave it out.
 */
type ForeignTextProps = { chatId?: string; className?: string; isStreaming?: boolean; text: string }
/** Text from a web page. Its pictures aren't loaded, because that would tell others that it was read. */
const ForeignText = ({ chatId, className, isStreaming, text }: ForeignTextProps) => (
  <SessionMarkdown
    chatId={chatId}
    className={className}
    headings="card"
    hideImages
    imageKinds={UNTRUSTED_FILE_IMAGE_KINDS}
    isReply={false}
    isStreaming={isStreaming}
    markdown={text}
    size="xs"
  />
)

type SearchFactsProps = { part: ToolPart; results?: WebSearchResults; searching: boolean }

/** The number of sources that a search has found, how long it took, and the provider. */
function SearchFacts({ part, results, searching }: SearchFactsProps) {
  const { modelName = modelDisplayName } = useTranscriptServices()
  const summary = results?.kind === 'summary' ? results : undefined
  // `modelIdServed` wins over `modelId` if both are present. Results that aren't a summary have no
  // model here, so they get no provider chip either.
  const model = summary && (summary.modelIdServed ?? summary.modelId)
  const facts = searchFacts({ part, results, searching })
  // Without this, a finished search with no sources, no model and no known end would leave an
  // empty, bordered bar on the card.
  if (!searching && !model && !facts.length) return null
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-1 border-b border-border px-3.5 py-2 text-xs text-muted-foreground tabular-nums last:border-b-0">
      {searching && <span>Searching the web…</span>}
      {summary && model && (
        <span className="inline-flex items-center gap-1.5 rounded-full bg-secondary px-2 py-0.5 font-medium text-soft-foreground">
          <AIProviderIcon
            className="size-3"
            displayName={summary.provider.displayName}
            showTooltip
            type={summary.provider.type as AIProviderType}
          />
          {modelName(model)}
        </span>
      )}
      {facts.map((fact) => (
        <span key={fact}>{fact}</span>
      ))}
    </div>
  )
}

/**
 * SearchFacts uses the returned strings as React keys too, so no two facts may read the same.
 */
function searchFacts({ part, results, searching }: SearchFactsProps): string[] {
  // Missing results and an empty list both give 0, and the count is then left out instead of being
  // shown as "0 sources".
  const sources = results?.sources.length ?? 0
  // While the search is running there is no end, so no duration is shown. Afterwards the
  // difference is in milliseconds: a call that ended 2.5 seconds after it was created passes 2500
  // to formatDuration. If no end is known, the duration is left out.
  const endedAt = searching ? undefined : partEndedAt(part)
  return [
    ...(sources ? [sources === 1 ? '1 source' : `${sources} sources`] : []),
    ...(endedAt ? [formatDuration(endedAt.getTime() - part.metadata.createdAt.getTime())] : []),
  ]
}

/** A web page as the agent has read it. */
export function ToolWebFetch({ chatId, part }: ToolCardProps) {
  const answer = toolOutputOf('web_fetch', part)
  // The address in the output wins once there is one. Until then the one from the input lets the
  // card show a link while the page is being fetched.
  const url = answer?.url ?? toolInputOf('web_fetch', part).url
  // Tested before the address, so that a failed fetch gets its sentence even if no address can be
  // read.
  if (answer?.state === 'failure') return <StepSentence>This page couldn’t be opened.</StepSentence>
  if (!url) return null
  return (
    <ToolCard>
      <ToolCardHeader className="last:border-b-0">
        <SourceLink title={answer?.title} url={url} />
      </ToolCardHeader>
      {answer?.text && (
        <ToolCardSection collapsedHeight={256} copyText={answer.text} startsWrapped>
          {answer.format === 'markdown' ? (
            <ForeignText chatId={chatId} className="px-3.5 py-2.5" text={answer.text} />
          ) : (
            <ToolCardCode code={answer.text} language="html" />
          )}
        </ToolCardSection>
      )}
    </ToolCard>
  )
}
