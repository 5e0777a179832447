// The first argument of events that a listener may cancel.
export class Cancelable {
  defaultPrevented = false;
  preventDefault() {
    this.defaultPrevented = true;
  }
}
