/**
 * A standing change cannot be written. It is thrown from among the writers, and whoever made the change is told: the message
 * is a sentence for a person, and the change is taken out again.
 */
export class ChangeRefused extends Error {}
