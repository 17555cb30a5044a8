/*
 * Draws the card of an image request from a single tool part. The input supplies the prompt,
 * options and source pictures, and a successful output takes precedence for the options and
 * sources. While the call is under way there is one preview frame, and afterwards a frame with
 * buttons for each finished picture. Thumbnails and option tags sit inside the prompt's section,
 * so they don't appear without a prompt. A failed output adds an explanation with a retry below.
 */
import { Sparkle } from 'lucide-react'
import { isUnderWay } from '@tesselwick/workspace/lib/transcript/under-way.ts'
import type { ToolCardProps } from '../../../../common/chats/contexts.ts'
import { toolInputOf, toolOutputOf } from '../cards/call-fields.ts'
import { ToolCapabilityFailure } from '../cards/capability-failure.tsx'
import { ToolCardSection } from '../tool-card/tool-card-section.tsx'
import { ToolCard } from '../tool-card/tool-card.tsx'
import type { ChatImage } from './chat-image.ts'
import { GeneratedImage, ImageActions, SourceThumbnail, StreamingImagePreview } from './image-frame.tsx'
import { extractParameterTags } from './parameter-tags.ts'

/** A picture made by the agent, with the request for it. The picture has the same place from the start. */
export function ToolGenerateImage({ chatId, onRetry, part }: ToolCardProps) {
  const { parameters, prompt, sourceImages = [] } = toolInputOf('generate_image', part)
  const answer = toolOutputOf('generate_image', part)
  // A failed output is left out here, so the options and sources then come from the input. During
  // a run this holds the previews, of which the last one is shown.
  const told = answer?.state === 'success' ? answer : undefined
  // The output of a running call is still a preview.
  const isMaking = isUnderWay(part)
  // While the input is streaming in, the last path is incomplete.
  const named = part.state === 'input-streaming' ? [] : sourceImages.map((filePath) => ({ filePath }))
  // Sources from the output can carry `modifiedAt`, those from the input can't. An empty list in
  // the output also wins, because `??` only skips null and undefined.
  const sources: readonly ChatImage[] = told?.sourceImages ?? named
  // The applied options replace the requested ones as a whole and aren't merged. If { quality:
  // 'high', count: 2 } was requested and { quality: 'medium' } applied, the only tag is "Quality:
  // medium".
  const tags = extractParameterTags(told?.appliedParameters ?? parameters)
  return (
    <ToolCard>
      {isMaking ? (
        <StreamingImagePreview id={chatId} image={told?.images.at(-1)} />
      ) : (
        told?.images.map((image) => (
          <div className="border-b border-border" key={image.filePath}>
            <GeneratedImage {...image} id={chatId} />
            <ImageActions {...image} id={chatId} />
          </div>
        ))
      )}
      {prompt && (
        <ToolCardSection borderBottom={answer?.state === 'failure'} collapsedHeight={256} copyText={prompt}>
          <div className="flex flex-col gap-2.5 px-3.5 py-2.5">
            <PromptText prompt={prompt} />
            {sources.length > 0 && (
              <div className="flex flex-wrap gap-2">
                {sources.map((image) => (
                  <SourceThumbnail key={image.filePath} {...image} id={chatId} />
                ))}
              </div>
            )}
            {tags.length > 0 && (
              <ul className="flex flex-wrap gap-1.5">
                {tags.map(({ label, value }) => (
                  <li className="rounded-full bg-muted px-2 py-0.5 text-xs" key={label}>
                    <span className="text-muted-foreground">{label}</span> <span className="font-medium text-foreground">{value}</span>
                  </li>
                ))}
              </ul>
            )}
          </div>
        </ToolCardSection>
      )}
      {answer?.state === 'failure' && (
        <ToolCapabilityFailure
          errorMessage={answer.errorMessage}
          onRetry={onRetry}
          providerGuardDescription={answer.errorType === 'no-image-model' ? 'Add a provider that can make images.' : undefined}
          responseBody={answer.responseBody}
          retryMessage="Make the image again."
        />
      )}
    </ToolCard>
  )
}

const PromptText = ({ prompt }: { prompt: string }) => (
  <p className="flex gap-2 text-sm text-pretty whitespace-pre-wrap text-muted-foreground">
    <Sparkle aria-hidden className="mt-0.5 shrink-0 fill-current opacity-60" size={14} strokeWidth={0} />
    {prompt}
  </p>
)
