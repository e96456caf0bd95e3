/** The records of compound files and of workbooks locked with a password. */

/** One slot of a compound file's directory; its id is its place among the entries. */
export type CompoundEntry = {
  readonly name: string;
  /** 0 unused, 1 a storage, 2 a stream, 5 the root storage. */
  readonly type: number;
  /** Ids of the siblings before and after and of the topmost child; 0xFFFFFFFF for none. */
  readonly left: number;
  readonly right: number;
  readonly child: number;
  /** The first sector of a stream. */
  readonly start: number;
  readonly size: number;
};

/** A compound file as read. It keeps the file's bytes, from which streams are read when they are asked for. */
export type CompoundFile = {
  readonly entries: readonly CompoundEntry[];
  readonly root: CompoundEntry;
  /** A stream's bytes, or null for what is no stream and for one that cannot be read whole. */
  readonly streamOf: (entry: CompoundEntry) => Uint8Array | null;
  /**
   * A storage's children in order. An entry is a child once only, so that a walk down from any storage ends, whatever
   * the file says.
   */
  readonly childrenOf: (entry: CompoundEntry) => readonly CompoundEntry[];
  /** The root's own stream of exactly this name. */
  readonly streamNamed: (name: string) => Uint8Array | null;
};

/** What is written into a compound file. */
export type CompoundNode =
  | { readonly name: string; readonly kids: readonly CompoundNode[]; readonly data?: undefined }
  | { readonly name: string; readonly data: Uint8Array; readonly kids?: undefined };

export type LockReason = 'noPassword' | 'wrongPassword' | 'olderLock' | 'damaged' | 'altered' | 'tooBig';

/** The locked file, or the package a locked file holds; or why not, with the sentence a person is shown. */
export type LockResult =
  | { readonly bytes: Uint8Array; readonly fault: null }
  | { readonly bytes: null; readonly fault: { readonly reason: LockReason; readonly says: string } };
