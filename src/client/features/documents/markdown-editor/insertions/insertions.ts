import { editorViewOptionsCtx } from '@milkdown/kit/core'
import { Plugin } from '@milkdown/kit/prose/state'
import { $prose } from '@milkdown/kit/utils'
import type { EditorPart } from '../editor-part.ts'
import { keptPlaces } from '../kept-places.ts'
import { copiedText, readCopied } from './copied-text.ts'
import { dropPlace } from './drop-place.ts'
import { followedAddresses } from './followed-addresses.ts'
import { footnotes } from './footnotes.ts'
import { imageTagsPlugin, imageView, imageWithWidth } from './image-node.ts'
import { LinkBar } from './link-bar.tsx'
import { continueLinkWhileTyping, linkToAnything } from './link-mark.ts'
import { linkMarks } from './link-marks.tsx'
import { linkEvents } from './open-link.ts'
import { takeIn } from './paste.ts'
import { cleanPastedHtml } from './pasted-html.ts'
import { Properties } from './properties.tsx'
import { typedAddresses } from './typed-addresses.ts'
import { typedFootnotes } from './typed-footnotes.ts'
import { typedLinks } from './typed-links.ts'
import { typedMarks } from './typed-marks.ts'
import './insertions.css'

/** Pictures, files placed beside the document, links with icons, and the front matter as rows. */
export const insertions: EditorPart = {
  add({ editor }, host) {
    editor
      .config((ctx) =>
        // Handlers on the view itself run before those of the plugins, which would accept less.
        ctx.update(editorViewOptionsCtx, (before) => ({
          ...before,
          ...takeIn(ctx, host),
          ...copiedText(ctx, host),
          transformPastedHTML: (html: string) => cleanPastedHtml(readCopied(html, host.folder)),
        })),
      )
      .use(
        [
          keptPlaces,
          dropPlace,
          imageTagsPlugin,
          imageWithWidth,
          imageView((address) => host.resolveSrc(address)),
          linkToAnything,
          continueLinkWhileTyping,
          linkMarks,
          typedMarks,
          typedLinks,
          typedAddresses,
          typedFootnotes,
          footnotes,
          followedAddresses,
        ].flat(),
      )
      .use($prose(() => new Plugin({ props: linkEvents(host) })))
  },
  Above: Properties,
  Beside: LinkBar,
}
