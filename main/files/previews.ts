import { THUMBNAIL_SIZES } from '../../src/shared/app-files.ts'
import { IMMUTABLE_CACHE_SECONDS, isVersionOf } from './computer-file-host.ts'
import type { Disk } from './disk/disk.ts'
import type { createStoryboards } from './media/storyboards.ts'
import type { createFileThumbnails } from './pictures/thumbnails.ts'
import type { FilePreviews } from './scheme/file-previews.ts'

type PreviewServices = { disk: Disk } & ReturnType<typeof createFileThumbnails> &
  Pick<ReturnType<typeof createStoryboards>, 'storyboardSheet'>

/**
 * The pictures of files as windows load them. A picture requested for the file's current version can be cached for good. Any other is
 * requested again.
 */
export function createFilePreviews({ disk, fileThumbnail, storyboardSheet }: PreviewServices): FilePreviews {
  return {
    async storyboard({ hostPath, query, signal }) {
      const sheet = await storyboardSheet(hostPath, signal)
      if (!sheet) return { status: 404 }
      return { headers: { 'content-type': 'image/jpeg', ...caching(query.get('version') === sheet.version) }, body: sheet.bytes }
    },
    async thumbnail({ hostPath, query }) {
      const size = THUMBNAIL_SIZES.find((each) => String(each) === query.get('thumbnail'))
      const thumbnail = size && (await fileThumbnail(hostPath, size, query.get('theme') === 'dark' ? 'dark' : 'light'))
      if (!thumbnail) return { status: 404 }
      // The file may have changed while its picture was drawn.
      const now = await disk.look('examine', { at: hostPath }).catch(() => undefined)
      const headers = thumbnail.complete
        ? caching(now !== undefined && isVersionOf(query.get('version'), now))
        : { 'cache-control': 'no-store' }
      return { headers: { 'content-type': thumbnail.format === 'jpg' ? 'image/jpeg' : 'image/png', ...headers }, body: thumbnail.bytes }
    },
  }
}

const caching = (isForGood: boolean) => ({
  'cache-control': isForGood ? `public, max-age=${IMMUTABLE_CACHE_SECONDS}, immutable` : 'no-cache',
})
