/** For those who look behind the scenes. */
export const consoleEasterEgg = String.raw`What are you looking for?

      *            .         *                  _..._
  .         *             .        .         .::::. '.
                  /\_/\                     :::::::  :
    *            ( o.o )         *          '::::::' .'
         .        > ^ <     .                 '-::-'
   ______________/|   |\_______________________________
   |  |  |  |  |  (_) (_)  |  |  |  |  |  |  |  |  |  |
   |  |  |  |  |  |  |  )) |  |  |  |  |  |  |  |  |  |
   |__|__|__|__|__|__|_((__|__|__|__|__|__|__|__|__|__|

... maybe a job? We are hiring!`;
