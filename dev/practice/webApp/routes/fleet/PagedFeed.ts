/** One way in which a request to a feed goes wrong. `body` is sent in place of the page, as it is. */
export type FeedTrouble = 401 | 404 | 500 | "collection missing" | "stalls" | "never ends" | { body: string };

interface Page<Item> {
  items: Item[];
  cursor: string;
  hasMore: boolean;
}

/** What both feeds have in common: the token check, pages by time, and the ways to fail. */
export class PagedFeed<Item> {
  pageSize = 20;
  /** Each of the next requests meets one. */
  readonly troubles: FeedTrouble[] = [];
  readonly requests: Request[] = [];
  readonly #entries: { at: string; item: Item }[] = [];
  #stall = Promise.withResolvers<void>();

  /** Each comes later than the one before, unless it names its time. */
  add(make: (at: string) => Item, at = this.#nextTime()): string {
    this.#entries.push({ at, item: make(at) });
    return at;
  }

  /** Lets the requests that stall have their answer. */
  letGo(): void {
    this.#stall.resolve();
    this.#stall = Promise.withResolvers();
  }

  async answer(request: Request, isWanted: (item: Item) => boolean, bodyOf: (page: Page<Item>) => object) {
    this.requests.push(request);
    const isSignedIn = /^Bearer .+\.practice$/.test(request.headers.get("authorization") ?? "");
    const trouble = isSignedIn ? this.troubles.shift() : 401;
    if (typeof trouble === "number") return Response.json({}, { status: trouble });
    if (typeof trouble === "object") return new Response(trouble.body);
    if (trouble === "collection missing") return Response.json({ reason: "collection_missing" }, { status: 404 });
    if (trouble === "never ends") return new Response(new ReadableStream({ start: (body) => body.enqueue("{") }));
    if (trouble === "stalls") await this.#stall.promise;

    const since = new URL(request.url).searchParams.get("since") ?? "";
    const left = this.#entries.filter(({ at, item }) => at > since && isWanted(item));
    const served = left.slice(0, this.pageSize);
    const page = { items: served.map(({ item }) => item), cursor: served.at(-1)?.at ?? since };
    return Response.json(bodyOf({ ...page, hasMore: left.length > served.length }));
  }

  #nextTime(): string {
    const last = Date.parse(this.#entries.at(-1)?.at ?? "") || 0;
    return new Date(Math.max(Date.now(), last + 1)).toISOString();
  }
}
