/**
 * Holds what a page must hear for as long as none listens: before the first page has loaded, while it loads again, and
 * after its window has closed.
 */
export class PageQueue<Item> {
  #held: Item[] = []
  #sink: ((item: Item) => void) | null = null
  readonly #limit: number

  /** Of more than `limit` held items the oldest are lost. */
  constructor(limit = 100) {
    this.#limit = limit
  }

  get size(): number {
    return this.#held.length
  }

  /** True when the page got it at once. */
  push(item: Item): boolean {
    if (this.#sink) {
      this.#sink(item)
      return true
    }
    // A launch by a link can reach us twice: by its command line and as a second launch.
    if (item !== this.#held.at(-1)) this.#held.push(item)
    this.#held = this.#held.slice(-this.#limit)
    return false
  }

  /** Delivers what was held, in its order, and answers how much that was. */
  attach(sink: (item: Item) => void): number {
    this.#sink = sink
    const held = this.#held.splice(0)
    for (const item of held) sink(item)
    return held.length
  }

  detach(): void {
    this.#sink = null
  }
}

/** Links into the app, as texts. */
export class DeepLinkQueue extends PageQueue<string> {
  constructor(limit = 8) {
    super(limit)
  }
}
