import { microphoneErrorOf } from './microphone.ts'

/** Short enough for words to appear as they are spoken. */
const CHUNK_MS = 250
/** Enough for speech. */
const AUDIO = { audioBitsPerSecond: 32_000, mimeType: 'audio/webm;codecs=opus' }

/** A recording in progress. All of its chunks in order make up the whole recording. */
export class MicCapture {
  /** Opens a microphone, by default the system's. Throws a `MicrophoneError`. */
  static async open(deviceId?: string): Promise<MicCapture> {
    let stream: MediaStream | undefined
    try {
      stream = await navigator.mediaDevices.getUserMedia({ audio: deviceId === undefined ? true : { deviceId: { exact: deviceId } } })
      return new MicCapture(stream)
    } catch (error) {
      if (stream) close(stream)
      throw microphoneErrorOf(error)
    }
  }

  onChunk: (chunk: Blob) => void = () => {}
  /** Called when the device stops by itself, for example when it is unplugged. */
  onEnded: () => void = () => {}
  readonly stream: MediaStream
  readonly #recorder: MediaRecorder
  readonly #chunks: Blob[] = []
  readonly #stopped = Promise.withResolvers<void>()
  readonly #since = performance.now()

  private constructor(stream: MediaStream) {
    this.stream = stream
    this.#recorder = new MediaRecorder(stream, AUDIO)
    this.#recorder.addEventListener('dataavailable', ({ data }) => {
      if (!data.size) return
      this.#chunks.push(data)
      this.onChunk(data)
    })
    this.#recorder.addEventListener('stop', () => this.#stopped.resolve())
    for (const track of stream.getTracks()) track.addEventListener('ended', () => this.onEnded())
    this.#recorder.start(CHUNK_MS)
  }

  elapsedMs = () => performance.now() - this.#since

  /** Stops recording and returns all of the audio. */
  async stop(): Promise<Blob> {
    if (this.#recorder.state !== 'inactive') this.#recorder.stop()
    await this.#stopped.promise
    close(this.stream)
    return new Blob(this.#chunks, { type: this.#recorder.mimeType })
  }

  /** Stops recording and discards the audio. */
  cancel(): void {
    this.onChunk = () => {}
    if (this.#recorder.state !== 'inactive') this.#recorder.stop()
    close(this.stream)
  }
}

const close = (stream: MediaStream) => stream.getTracks().forEach((track) => track.stop())
