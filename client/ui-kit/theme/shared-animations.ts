/** The classes of motion.css for one kind of coming and going. */
export interface Motion {
  readonly enter: string;
  readonly leave: string;
}

const motion = (name: string): Motion => ({ enter: `${name}-enter`, leave: `${name}-leave` });

export const sharedAnimations = {
  slideIn: motion('slide-in'),
  slideDown: motion('slide-down'),
  slideRight: motion('slide-right'),
} as const;

export const scaleAnimations = { scaleToggle: motion('scale') } as const;
